#!/usr/bin/python3 -B
"""analytics_memory.py [HOURS]: the resident memory of the analytics host with all four plug-ins and metrics on; first
on the site's microphone, then through a day of tones, noise and silence from a file, as fast as it goes."""

import json
import pathlib
import re
import subprocess
import sys
import time

sys.path.append(str(pathlib.Path(__file__).resolve().parent.parent / 'platform/site'))
from local_site import Site

HOURS = float(sys.argv[1]) if sys.argv[1:] else 24
MINUTE = 'synth 20 sine 1000 gain -10 : synth 20 pinknoise gain -50 : synth 20 sine 0'


def resident(site):
    """In kB."""
    status = site.run('sh', '-c', 'cat /proc/$(pidof analytics-host)/status')[1]
    return int(re.search(r'VmRSS:\s*(\d+)', status)[1])


with Site(programs=['analytics-host.service']) as site:
    time.sleep(2)
    site.run('play-into-microphone')
    print(f'on the microphone: {resident(site)} kB', flush=True)
    site.stop_unit('analytics-host.service')
    site.stop_unit('pipewire.service')

    site.run('sox', '-n', '-r', '48000', '-b', '16', '/run/minute.wav', *MINUTE.split())
    (site.directory / 'run/day.m3u').write_text('/run/hour.wav\n' * round(HOURS + 1))
    site.run('sox', '/run/minute.wav', '/run/hour.wav', 'repeat', '59')
    host = subprocess.Popen(site.entered(
        'env', 'LD_LIBRARY_PATH=/run/build/lib/tone-model:/run/build/lib', 'METRICS_OUT_DIR=/run/metrics',
        'PROBEMETRICS_WRITE_SEC=5', 'analytics-host', '/run/source/platform/analytics_host/site.json',
        '--file', '/run/day.m3u', '--fast'), stdout=subprocess.PIPE, text=True)
    marks = [hours for hours in (0.1, 1, 6, 12, 18) if hours < HOURS] + [HOURS]
    for line in host.stdout:
        if json.loads(line)['time'] >= marks[0] * 3600:
            print(f'after {marks.pop(0)} hours of a file: {resident(site)} kB', flush=True)
            if not marks:
                break
host.wait()
