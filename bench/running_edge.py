#!/usr/bin/python3 -B
"""The running edge API: its memory when idle on a new site and on one with 500 devices, 500 zones and 200 paging
sources, and there the figures of site.cpp.

    bench/running_edge.py
"""

import pathlib
import sys
import time

sys.path.append(str(pathlib.Path(__file__).resolve().parent.parent / 'tests'))
from edge import UNIT, EdgeTest, id_of


class Bench(EdgeTest):
    def runTest(self):
        self.idle('a new site')
        self.leader.new_site(devices=500, zones=500)
        for number in range(200):
            kind = ('quirnPaging', 'quirnMediaClip', 'lineIn', 'externalRtp')[number % 4]
            zones = [id_of(f'zone {number + more}') for more in range(5)]
            options = {'destinations': {'physicalZones': zones, 'devices': []},
                       **({} if kind == 'externalRtp' else {'deviceId': id_of(f'device {number}')})}
            self.expect(201, 'POST', 'pagingSources',
                        {'type': kind, 'prio': 1000 + number, 'niceName': f'Source {number}', 'options': options})
        size = (self.site.directory / 'vereviz/zuzov-idiz/v2_configuration.json').stat().st_size
        self.idle(f'a site file of {size / 1e6:.1f} MB')
        code, said = self.site.run(str(self.site.build / 'bench/site_bench'), str(self.site.state(UNIT)['pid']))
        self.assertEqual(code, 0, said)
        print(said, end='')
        self.idle('after all that')

    def idle(self, name):
        """Once every collection has been read and a listener has had the whole state."""
        for collection in 'targets', 'volumeControllers', 'siteStatus', 'audioSessions', 'pagingSources':
            self.read(collection)
        with self.listen() as client:
            client.next()
        time.sleep(8)
        _, text = self.site.run('cat', f'/proc/{self.site.state(UNIT)["pid"]}/status')
        size = {line.split(':')[0]: int(line.split()[1]) / 1000 for line in text.splitlines() if line.endswith(' kB')}
        print(f'idle, {name:26}{size["VmRSS"]:6.1f} MB resident, {size["RssAnon"]:.1f} MB its own', flush=True)


if __name__ == '__main__':
    Bench.setUpClass()
    try:
        Bench().runTest()
    finally:
        Bench.doClassCleanups()
