"""The replication service while nobody does anything for minutes."""

import subprocess
import tempfile
import time
import unittest

from harness import main
from replication import PREFIX, Device

from members import Authority

PAUSE = 220  # a new leader waits 3 min for a sign of the old one


class LongPauses(unittest.TestCase):
    def refused_step(self, device, *steps):
        """The first one, asked for over HTTPS as an installer's tool does."""
        site = str(device.directory / 'site.tar')
        calls = {'/backup/start': ['GET', '-o', site], '/restore/start': ['PUT', '-T', site]}
        for step in steps:
            call = ['curl', '-fsSk', '-u', f'{device.https["user"]}:{device.https["password"]}', '-X',
                    *calls.get(step, ['POST']), f'https://{device.https["address"]}{PREFIX}{step}']
            if subprocess.run(call, stdout=subprocess.DEVNULL).returncode:
                return step

    def test_nothing_is_taken_from_who_comes_back(self):
        authority = Authority(self.enterContext(tempfile.TemporaryDirectory()))
        old, restored = (self.enterContext(Device(https=authority.admit())) for _ in range(2))
        new = self.enterContext(Device(https=authority.admit(), settings={'siteId': old.id, 'isLeader': False}))
        new.run('sitewright', '--demote-to-follower', old.https['address'])
        for device in old, restored:
            device.play_all_day(1111)
        self.assertIsNone(self.refused_step(restored, '/services/stop', '/backup/start', '/restore/start'))

        # The network fails while the user commits.
        self.assertEqual(old.change_leader('start', new)['type'], 'readyToCommit')
        new.stop_unit('web.service')
        self.assertEqual(old.change_leader('commit')['type'], 'failed')
        new.start_unit('web.service')

        time.sleep(PAUSE)
        new.wait_for_music(1111)
        self.assertIsNone(self.refused_step(restored, '/restore/upgrade', '/services/start', '/restore/commit'))


if __name__ == '__main__':
    main()
