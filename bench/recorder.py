#!/usr/bin/python3 -B
"""An hour of AAC in segments of 15 s: the recorder's way from its pre-buffer to the files beside ffmpeg's copying, and
the whole process beside a bare loop of the system calls that its audio reader needs. With a number of hours as its
argument, it shows instead memory and descriptors while so much audio is fed fast.

    bench/recorder.py

Times are those of the processor, user and system; the rivals take turns.
"""

import os
import pathlib
import re
import statistics
import subprocess
import sys
import tempfile
import time

sys.path.append(str(pathlib.Path(__file__).resolve().parent.parent / 'tests'))
from recordings import RecorderTest

HOUR = 168_750  # packets
KEY = '000102030405060708090a0b0c0d0e0f'


def cost(process):
    """Seconds of processor, with those of its children."""
    _, status, used = os.wait4(process.pid, 0)
    assert status == 0
    process.returncode = 0
    return used.ru_utime + used.ru_stime


def printed(*words):
    return float(subprocess.run(words, check=True, stdout=subprocess.PIPE).stdout.split()[-1])


def show(name, ours, theirs, rival):
    ours, theirs = statistics.median(ours), statistics.median(theirs)
    print(f'{name:32}{ours:6.2f} s; {rival} {theirs:.2f} s; {ours / theirs:.2f} times that', flush=True)


class Bench(RecorderTest):
    def runTest(self):
        self.program = self.site.build / 'bench/recorder_bench'
        if sys.argv[1:]:
            return self.growth(float(sys.argv[1]))
        self.writing()
        self.whole_process()

    def writing(self):
        minute, hour = self.site.directory / 'minute.aac', self.site.directory / 'hour.aac'
        subprocess.run(['ffmpeg', '-v', 'error', '-f', 'lavfi', '-i', 'anoisesrc=d=60', '-b:a', '64k', minute],
                       check=True)
        hour.write_bytes(minute.read_bytes() * 60)
        subprocess.run(['ffmpeg', '-v', 'error', '-i', hour, '-c', 'copy', hour.with_suffix('.mka')], check=True)
        for name, container, key, theirs in [
                ('Matroska', 'matroska', [], ['-segment_format', 'matroska']),
                ('MP4', 'mp4', [], ['-segment_format', 'mp4']),
                *((name, 'cmaf', key, ['-segment_format', 'mp4', '-segment_format_options', 'movflags=cmaf+dash'])
                  for name, key in (('CMAF', []), ('CMAF, encrypted', [KEY])))]:
            ours, ffmpeg = [], []
            for _ in range(5):
                with tempfile.TemporaryDirectory() as folder:
                    ours.append(printed(self.program, 'write', hour, folder, container, *key))
                    self.assertGreaterEqual(len(os.listdir(folder)), 240)
                    ffmpeg.append(cost(subprocess.Popen([
                        'ffmpeg', '-v', 'error', '-nostdin', '-i', hour.with_suffix('.mka'), '-map', '0', '-c', 'copy',
                        '-f', 'segment', '-segment_time', '15', *theirs, f'{folder}/f%d'])))
            show(name, ours, ffmpeg, 'ffmpeg')

    def fed(self, hours):
        return self.recorder('-m', 20_000_000, stream=f'speed=0&packets={round(hours * HOUR)}')

    def whole_process(self):
        ours, loop = [], []
        for _ in range(3):
            loop.append(printed(*self.entered, self.program, 'loop', str(HOUR)))
            recorder = self.fed(1)
            ours.append(cost(recorder.process))
            self.assertEqual(len(self.segments(recorder)), 240)
        show('the whole process', ours, loop, 'the bare loop')

    def growth(self, hours):
        recorder = self.fed(hours + 1)
        recorded = 0
        while recorded < hours:
            time.sleep(10)
            recorded = len(self.recording(recorder)['segments']) / 240
            process = pathlib.Path(f'/proc/{recorder.pid}')
            status = (process / 'status').read_text()
            sizes = {name: int(size) / 1000 for name, size in re.findall(r'(\w+):\s*(\d+) kB', status)}
            print(f'{recorded:5.1f} h: {sizes["VmRSS"]:.1f} MB resident, {sizes["RssAnon"]:.1f} MB its own, '
                  f'{len(os.listdir(process / "fd"))} descriptors', flush=True)


if __name__ == '__main__':
    Bench.setUpClass()
    bench = Bench()
    try:
        bench.runTest()
    finally:
        bench.doCleanups()
        Bench.doClassCleanups()
