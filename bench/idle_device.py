#!/usr/bin/python3 -B
"""idle_device.py [SECONDS]: the whole device at rest after a day's work; each program's memory, and how often each of
its threads is woken in that time (by default 120 s). Pages that programs share count in equal parts for PSS.

    bench/idle_device.py
"""

import collections
import pathlib
import re
import sys
import time
import unittest

sys.path.append(str(pathlib.Path(__file__).resolve().parent.parent / 'tests'))
import test_whole_device

from center import Center

SECONDS = float(sys.argv[1]) if sys.argv[1:] else 120


def number(name, text):
    return int(re.search(rf'^{name}:\s*(\d+)', text, re.MULTILINE)[1])


class Bench(test_whole_device.WholeDevice):
    def runTest(self):
        self.test_a_day_and_a_move()
        with Center(self.site) as center:
            for id in center.states():
                center.call('DeleteCenterSchedule', id=id)
        self.site.expect('cuecaster', 'DELETE', '/configuration/schedules/music')
        time.sleep(65)  # until the store has written that, and the pools' threads have ended

        programs = self.programs()
        before = {unit: self.sleeps(pid) for unit, pid in programs.items()}
        time.sleep(SECONDS)
        print(f'{"unit":45}{"RSS":>7}{"PSS":>7}{"dirty":>7} (kB)  threads  wake-ups in {SECONDS:g} s')
        for unit, pid in sorted(programs.items()):
            memory, threads = self.proc('cat', f'{pid}/smaps_rollup'), self.sleeps(pid)
            woken = collections.Counter()
            for (_, name), count in (threads - before[unit]).items():
                woken[name] += count
            print(f'{unit:45}', *(f'{number(kind, memory):7}' for kind in ('Rss', 'Pss', 'Private_Dirty')),
                  f'{len(threads):14}{woken.total():7}  ', dict(woken) or '', sep='')

    def proc(self, *words):
        return self.site.run(*words, folder='/proc')[1]

    def programs(self):
        """The process of each unit that runs a program of this build."""
        return {unit: state['pid'] for unit, state in self.site.ask('states').items()
                if state['pid'] and self.proc('readlink', f'{state["pid"]}/exe').startswith('/run/build/')}

    def sleeps(self, pid):
        """By thread and name. A switch that a busy machine forces on a running thread is no wake-up."""
        statuses = self.proc('sh', '-c', f'cat {pid}/task/*/status').split('Name:\t')[1:]
        return collections.Counter({(number('Pid', status), status.partition('\n')[0]):
                                    number('voluntary_ctxt_switches', status) for status in statuses})


if __name__ == '__main__':
    sys.exit(not unittest.TextTestRunner().run(unittest.TestSuite([Bench()])).wasSuccessful())
