#!/usr/bin/python3 -B
"""A center schedule of 1,000 tracks, which the store has already, and 5,000 entries: its creation beside sending its
two finished bodies straight to the store and the scheduler; the edge API's memory after a hundred; its rest afterwards.

    bench/center_scheduling.py

A creation is counted from the center's request to its answer. Both ways take turns. Other work on the machine shows.
"""

import json
import pathlib
import statistics
import sys
import time

sys.path.append(str(pathlib.Path(__file__).resolve().parent.parent / 'tests'))
from test_center_scheduling import EDGE, CenterTest
from center import schedule
from store import sound

ROUNDS, COMPARED = 100, 21
DAYS = 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun'


def timed(work):
    begin = time.perf_counter()
    work()
    return time.perf_counter() - begin


class Bench(CenterTest):
    def runTest(self):
        tracks = [self.center.add_track(sound(0.001, level)) for level in range(1000)]
        self.center.create(schedule(tracks)).answer(timeout=600)
        document = schedule(tracks, absoluteOneshotEntries=[
            {'trackId': tracks[number % 1000]['trackId'], 'start': f'{8 + number // 7 // 60}:{number // 7 % 60}',
             'dayOfTheWeek': DAYS[number % 7]} for number in range(5000)])
        address = self.center.add_document(document)

        created, direct, memory, bodies = [], [], [], None
        for _ in range(ROUNDS):
            created.append(timed(lambda: self.center.call('CreateCenterSchedule', id=document['id'], url=address)))
            bodies = bodies or self.bodies_of(document)
            self.delete(document)
            memory.append(self.figure('status', 'VmRSS') / 1000)
            if len(direct) < COMPARED:
                direct.append(self.install_directly(document, *bodies))

        for name, times in ('a creation', created[:COMPARED]), ('its two bodies', direct):
            print(f'{name:24}{statistics.median(times):6.3f} s ({min(times):.3f} to {max(times):.3f})')
        print(f'{"ratio":24}{statistics.median(created[:COMPARED]) / statistics.median(direct):6.2f}')
        print(f'{"resident":24}{memory[0]:6.1f} MB after the first, {memory[-1]:.1f} MB after {ROUNDS}')
        time.sleep(1)
        before = self.figure('task/*/status', 'voluntary_ctxt_switches')
        time.sleep(10)
        print(f'{"wake-ups":24}{self.figure("task/*/status", "voluntary_ctxt_switches") - before:6.0f} in 10 s')

    def bodies_of(self, document):
        """Of an installed schedule, as they were sent."""
        found, library = self.everything(), document['library']['id']
        tags = {'Specific': [library]}
        content = {'tracks': {id: track | {'tags': tags, 'signature': None} for id, track in found['tracks'].items()},
                   'tracklists': {library: found['tracklists'][library]}, 'trigger_actions': found['triggerActions']}
        return [json.dumps(body, separators=(',', ':')).encode()
                for body in (content, found['schedules'][document['id']])]

    def install_directly(self, document, content, entries):
        path = f'/configuration/schedules/{document["id"]}'
        seconds = timed(lambda: (self.site.expect('trackvault', 'POST', '/internal/center-content', content),
                                 self.site.expect('cuecaster', 'PUT', path, entries)))
        self.site.expect('cuecaster', 'DELETE', path)
        self.call('db/triggerActions/' + ','.join(json.loads(content)['trigger_actions']), 'remove')
        self.call(f'db/tracklists/{document["library"]["id"]}', 'remove')
        return seconds

    def figure(self, file, name):
        """Summed up over the lines of that name in the edge API's /proc."""
        _, text = self.site.run('sh', '-c', f'cat /proc/{self.site.state(EDGE)["pid"]}/{file}')
        return sum(float(line.split()[1]) for line in text.splitlines() if line.startswith(name))


if __name__ == '__main__':
    Bench.setUpClass()
    bench = Bench()
    try:
        bench.setUp()
        bench.runTest()
    finally:
        bench.doCleanups()
        Bench.doClassCleanups()
