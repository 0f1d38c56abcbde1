#!/usr/bin/python3 -B
"""The replication service beside GNU tar, with 1 GB in 200 files on a memory file system; and its memory and its
answers to GET /status while gigabytes pass through it.

    bench/replicate.py [GIGABYTES for the second part]

Its client is curl on the service's own socket. Ours and tar take turns. The second part needs three times its
gigabytes of memory. Other work on the machine shows.
"""

import contextlib
import os
import pathlib
import re
import statistics
import subprocess
import sys
import tempfile
import time

sys.path.append(str(pathlib.Path(__file__).resolve().parent.parent / 'tests'))
from replication import UNIT, Device
from store import meanwhile

from members import Authority

CURL = 'curl -sS --unix-socket run/zoa-edge-replicate/httpproxy'
URL = 'http://localhost'
ROUNDS = 7


def timed(device, command):
    begin = time.perf_counter()
    subprocess.run(command, shell=True, check=True, cwd=device.directory)
    return time.perf_counter() - begin


def post(device, path):
    assert device.request('POST', path).status in (200, 202), path


def fill(device, gigabytes):
    """Beside the tracks, where the store leaves them alone."""
    folder = device.directory / 'vereviz/trackvault/storage/ballast'
    folder.mkdir()
    noise = os.urandom(5_000_000)
    for number in range(200 * gigabytes):
        (folder / str(number)).write_bytes(noise)


def compare(what, pairs):
    ours, tars = map(statistics.median, zip(*pairs))
    print(f'{what}: {ours:.2f} s, tar {tars:.2f} s: {ours / tars:.2f} times that', flush=True)


def speed():
    with Device() as device:
        post(device, '/services/stop')
        fill(device, 1)
        compare('download', [(timed(device, f'{CURL} -f {URL}/backup/start -o /dev/null'),
                              timed(device, 'tar -c vereviz/trackvault | cat > /dev/null')) for _ in range(ROUNDS)])
        timed(device, f'{CURL} -f {URL}/backup/start -o site.tar')

        def restore():
            seconds = timed(device, f'{CURL} -f -T site.tar {URL}/restore/start')
            post(device, '/restore/revert')
            return seconds

        def untar():
            with tempfile.TemporaryDirectory() as folder:
                return timed(device, f'cat site.tar | tar -x -C {folder} 2> /dev/null')
        compare('restore', [(restore(), untar()) for _ in range(ROUNDS)])


@contextlib.contextmanager
def watched(what, *devices):
    """Each time in new processes, since a peak stays."""
    slowest = [0]

    def ask():
        for device in devices:
            begin = time.perf_counter()
            device.http('zoa-edge-replicate', 'GET', '/status')
            slowest.append(time.perf_counter() - begin)
        time.sleep(0.01)
    for device in devices:
        device.stop_unit(UNIT)
        device.request('GET', '/status')
    with meanwhile(ask):
        yield
    peaks = [re.search(r'VmHWM:\s*(\d+)', device.run('cat', f'/proc/{device.state(UNIT)["pid"]}/status')[1])[1]
             for device in devices]
    print(f'{what}: peak {" and ".join(f"{int(peak) / 1000:.1f}" for peak in peaks)} MB; '
          f'slowest of {len(slowest) - 1} answers {max(slowest) * 1000:.0f} ms', flush=True)


def load(gigabytes):
    with tempfile.TemporaryDirectory() as folder:
        authority = Authority(folder)
        with Device(https=authority.admit()) as old, Device(https=authority.admit(), settings=None) as new:
            fill(old, gigabytes)
            with watched(f'{gigabytes} GB downloaded', old):
                id = old.request('POST', '/export', {'includeAudioFiles': True}).json()['id']
                timed(old, f'{CURL} -f {URL}/export/{id} -o {folder}/site.tar')
                assert old.settled() == ('idle', 'exportSuccess')
            with watched(f'{gigabytes} GB refused', new):
                timed(new, f'{CURL} -H Expect: -T {folder}/site.tar {URL}/restore/start')
            with watched(f'{gigabytes} GB imported', new):
                timed(new, f'{CURL} -f -F file=@{folder}/site.tar {URL}/import/dezuConfiguration')
                post(new, '/import/revert')
                new.settled()
            with watched(f'{gigabytes} GB sent to a new leader', old, new):
                assert old.change_leader('start', new)['type'] == 'readyToCommit'


if __name__ == '__main__':
    speed()
    load(0)
    load(int(sys.argv[1]) if sys.argv[1:] else 4)
