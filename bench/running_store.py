#!/usr/bin/python3 -B
"""The running content store with 10,000 tracks, 100 tracklists and a player: its start beside the reading of its
file, its memory and its processor time when idle, and what one change sends and writes.

    bench/running_store.py

A start is counted from the making of the process until READY=1; the player's unit has been started by then. Starts and
readings take turns, each in a new process, with the files in the page cache. Other work on the machine shows.
"""

import json
import os
import pathlib
import signal
import socket
import statistics
import subprocess
import sys
import time

sys.path.append(str(pathlib.Path(__file__).resolve().parent.parent / 'tests'))
from harness import eventually
from store import StoreTest, sound

UNIT = 'trackvault.service'
FOLDER = '/etc/vereviz/trackvault'
READINGS = 'read_bytes_only', 'read_file_into_records', 'peer_parses_the_file'
ROUNDS = 21


def time_start():
    """On the site's machine. Not through its supervisor, whose own fork takes as long as an empty store's start."""
    with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM) as notices:
        notices.bind('')
        notices.settimeout(30)
        environment = {**os.environ, 'NOTIFY_SOCKET': '@' + notices.getsockname()[1:].decode()}
        begin = time.perf_counter()
        pid = os.posix_spawnp('trackvault', ['trackvault', '--tcp', '127.0.0.1:0'], environment,
                              file_actions=[(os.POSIX_SPAWN_OPEN, 1, os.devnull, os.O_WRONLY, 0)])
        assert notices.recv(100) == b'READY=1'
        print((time.perf_counter() - begin) * 1000)
        os.kill(pid, signal.SIGTERM)
        os.waitpid(pid, 0)


class Bench(StoreTest):
    site_options = {'programs': ['trackvault.socket']}

    def runTest(self):
        self.folder = self.site.directory / 'vereviz/trackvault'
        self.call('db/players', 'create', {'id': 'shop', 'data': {}})
        players = self.read('db/players')
        self.site.stop_unit(UNIT)
        self.show('start, empty', [self.start() for _ in range(ROUNDS)])

        self.fill(players)
        starts, *readings = zip(*([self.start(), *map(self.reading, READINGS)] for _ in range(ROUNDS)))
        self.show('start, 10,000 tracks', starts)
        for name, times in zip(READINGS, readings):
            self.show(name, times, f'; the start takes {statistics.median(starts) / statistics.median(times):.1f} times that')

        eventually(lambda: all(track['available'] for track in self.read('state/tracks').values()))
        self.idle('idle')
        with self.site.websocket('trackvault', '/ws') as client:
            client.next()
            self.change('one edit', client, lambda: self.call('db', 'merge', {'tracklists': {'music': {'clientData': {'a': 1}}}}))
            self.change('one upload', client, lambda: self.upload(sound(0.01, 1)))
        self.idle('idle after an upload')

    @staticmethod
    def show(name, times, more=''):
        print(f'{name:32}{statistics.median(times):6.1f} ms ({min(times):.1f} to {max(times):.1f}){more}')

    def fill(self, players):
        """Gives the store content_bench's database, and a file for each track."""
        database = self.folder / 'db.json'
        database.unlink()
        self.reading(READINGS[0])
        content = json.loads(database.read_text()) | {'players': players}
        database.write_text(json.dumps(content, separators=(',', ':')))
        (self.folder / 'settings.json').write_text('{"storage_location": "Internal"}')
        for track in content['tracks'].values():
            file = self.folder / 'storage/tracks' / track['signature'][:2] / track['signature'][2:]
            file.parent.mkdir(parents=True, exist_ok=True)
            file.touch()
        os.sync()

    def start(self):
        code, said = self.site.run('python3', '-B', str(pathlib.Path(__file__).resolve()), 'start', folder=FOLDER)
        self.assertEqual(code, 0, said)
        return float(said)

    def reading(self, name):
        """Once, and without what it takes to start that program."""
        report = subprocess.run([self.site.build / 'bench/content_bench', f'--benchmark_filter={name}', '--benchmark_min_time=1e-9',
                                 '--benchmark_format=json', self.folder / 'db.json'], check=True, stdout=subprocess.PIPE)
        row, = json.loads(report.stdout)['benchmarks']
        self.assertEqual(row['iterations'], 1)
        return row['real_time']

    def figure(self, file, name):
        """Summed up over the lines of that name in the service's /proc."""
        _, text = self.site.run('sh', '-c', f'cat /proc/{self.site.state(UNIT)["pid"]}/{file}')
        return sum(float(line.split(':')[1].split()[0]) for line in text.splitlines() if line.startswith(name))

    def idle(self, name):
        time.sleep(1)
        before = self.figure('task/*/sched', 'se.sum_exec_runtime')
        time.sleep(5)
        busy = self.figure('task/*/sched', 'se.sum_exec_runtime') - before
        print(f'{name:32}{self.figure("status", "VmRSS") / 1000:6.1f} MB resident, '
              f'{self.figure("status", "RssAnon") / 1000:.1f} MB its own; {busy:.1f} ms of processor in 5 s')

    def change(self, name, client, make):
        before, sent = self.figure('io', 'wchar'), []
        make()
        time.sleep(1)
        written = self.figure('io', 'wchar') - before
        self.call('db/defaultProxy', 'set')  # marks the end
        while 'db/defaultProxy' not in (text := json.dumps(client.next())):
            sent.append(text)
        print(f'{name:32}{len(sent):6} message of {sum(map(len, sent))} bytes, {written:.0f} bytes written within 1 s')


if __name__ == '__main__' and sys.argv[1:] == ['start']:
    time_start()
elif __name__ == '__main__':
    Bench.setUpClass()
    try:
        Bench().runTest()
    finally:
        Bench.doClassCleanups()
