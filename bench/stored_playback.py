#!/usr/bin/python3 -B
"""rvsdemuxbin on an hour of AAC in 240 Matroska segments, beside one filesrc ! matroskademux that is started anew for
each file: processor time and peak memory of either application, in a site.

    bench/stored_playback.py [HOURS]
"""

import datetime
import json
import pathlib
import resource
import statistics
import subprocess
import sys
import time

sys.path.append(str(pathlib.Path(__file__).resolve().parent.parent / 'platform/site'))
from local_site import Site

SECONDS = 15


def store(folder, count):
    folder.mkdir(parents=True)
    subprocess.run(['ffmpeg', '-v', 'error', '-f', 'lavfi', '-i', f'sine=r=48000:d={SECONDS}', '-c:a', 'aac',
                    folder / 'segment.mkv'], check=True)
    times = [f'{datetime.datetime(2030, 1, 1) + datetime.timedelta(seconds=SECONDS * number):%Y%m%dT%H%M%S}.000Z'
             for number in range(count + 1)]
    (folder / 'segments.jsonl').write_text(''.join(
        json.dumps({'track': 'V1', 'number': number, 'start': times[number], 'stop': times[number + 1],
                    'file': 'segment.mkv'}) + '\n' for number in range(count)))
    track = {'mime_type': 'video/x-matroska; codecs="mp4a.40.2"', 'attributes': {'containertype': 'matroska'}}
    (folder / 'recording.json').write_text(json.dumps({
        'disk': 'SD_DISK', 'group': 'bench', 'id': 'hour', 'start': times[0], 'stop': times[-1], 'source': '',
        'tracks': {'V1': track}}))


def play(description, rounds):
    """Inside the site."""
    import gi
    gi.require_version('Gst', '1.0')
    from gi.repository import GLib, Gst
    Gst.init(None)
    loop, pipeline = GLib.MainLoop(), Gst.parse_launch(description + ' name=pads  fakesink name=sink sync=false')
    pipeline.get_by_name('pads').connect('pad-added', lambda _, pad: pad.link(pipeline.get_by_name('sink').sinkpads[0]))
    pipeline.get_bus().add_signal_watch()
    pipeline.get_bus().connect('message::eos', lambda *_: loop.quit())
    begin = time.process_time()
    for _ in range(int(rounds)):
        pipeline.set_state(Gst.State.PLAYING)
        loop.run()
        pipeline.set_state(Gst.State.NULL)
    print(json.dumps([time.process_time() - begin, resource.getrusage(resource.RUSAGE_SELF).ru_maxrss / 1024]))


def main(hours=1):
    count = int(hours) * 3600 // SECONDS
    with Site(programs=[]) as site:
        folder = site.directory / 'recordings/SD_DISK/bench/hour'
        store(folder, count)
        site.run('gst-inspect-1.0', 'rvs')  # the registry is made once
        ways = {'rvsdemuxbin': ['rvsdemuxbin recording-id=hour', 1],
                'restarted': [f'filesrc location={folder}/segment.mkv ! matroskademux', count]}
        runs = [{name: json.loads(site.run('/usr/bin/python3', __file__, 'play', *map(str, way))[1])
                 for name, way in ways.items()} for _ in range(3)]
    for name in ways:
        seconds, megabytes = (statistics.median(run[name][figure] for run in runs) for figure in (0, 1))
        print(f'{name:12} {seconds:5.2f} s of CPU  {megabytes:5.1f} MB')


if __name__ == '__main__':
    play(*sys.argv[2:]) if sys.argv[1:2] == ['play'] else main(*sys.argv[1:])
