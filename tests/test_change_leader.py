"""The leader moves from one device to another, over HTTPS."""

import os
import tempfile
import unittest

from harness import EXTERNAL_BROKER, main
from replication import UNIT, Device

from members import Authority

LEVEL = 3333

# GCC 12's leak check guesses where the thread-local data of a module like GLib's TLS back end lies, and crashes on it.
os.environ.setdefault('ASAN_OPTIONS', 'intercept_tls_get_addr=0')


class ChangeLeader(unittest.TestCase):
    def setUp(self):
        authority = Authority(self.enterContext(tempfile.TemporaryDirectory()))
        self.old = self.enterContext(Device(https=authority.admit()))
        follower = {'siteId': self.old.id, 'isLeader': False}
        self.new = self.enterContext(Device(https=authority.admit(), settings=follower))
        self.new.run('sitewright', '--demote-to-follower', self.old.https['address'])
        self.addCleanup(lambda: self._outcome.success or print(self.old.log(UNIT)[-5000:], self.new.log(UNIT)[-5000:]))
        self.old.play_all_day(LEVEL)

    def leads(self, device):
        return (device.directory / 'vereviz/zuzov-idiz/v2_configuration.json').exists()

    def test_the_music_moves_with_the_leader(self):
        old, new, address = self.old, self.new, self.new.https['address']
        self.assertEqual(old.change_leader('start', new), {'type': 'readyToCommit', 'newLeaderIp': address})
        self.assertEqual(new.status('changeLeader'),
                         {'type': 'blockedTemporaryLeaderTesting', 'oldLeaderIp': '127.0.0.1'})
        new.wait_for_music(LEVEL)
        with old.subscribe(f'site/{old.id}/leader/info') as retained:
            self.assertEqual(retained.next()[1]['data']['ipAddress'], address)
        self.assertEqual(old.request('POST', '/export', {'includeAudioFiles': True}).status, 409)

        # When the new leader has committed, the old one can still do so after a failure of its own.
        folder = '/etc/vereviz/zoa-edge-replicate'
        old.run('mount', '--bind', '-o', 'ro', folder, folder)
        self.assertEqual(old.change_leader('commit'),
                         {'type': 'readyToCommit', 'error': 'BackupLocalDevice', 'newLeaderIp': address})
        old.run('umount', folder)
        with old.subscribe(f'site/{old.id}/event/changeLeader', broker=EXTERNAL_BROKER) as events:
            self.assertEqual(old.change_leader('commit'), {'type': 'idle'})
            self.assertEqual(events.next()[1]['message'], {'status': 'Completed', 'newLeaderIp': address})
        self.assertEqual(new.status('changeLeader'), {'type': 'idle'})
        self.assertEqual((self.leads(old), self.leads(new)), (False, True))
        self.assertEqual([name for name in old.files() if 'tracks' in name or 'replicate' in name], [])

    def test_a_revert_leaves_the_old_leader(self):
        old, new = self.old, self.new
        before = old.files_at_rest().keys()
        self.assertEqual(old.change_leader('start', new, newLeaderPassword='wrong')['error'], 'Unauthorized')
        old.change_leader('revert')

        new.fault('StopService', error='Broken.', times=1)
        self.assertEqual(old.change_leader('start', new)['error'], 'UnknownError')
        old.change_leader('revert')
        self.assertIn('Services started successfully!', new.log(UNIT))

        (old.directory / 'run/sitewright/refuses').write_text('--demote-to-follower\n')
        self.assertEqual(old.change_leader('start', new)['error'], 'DemoteToFollower')
        old.change_leader('revert')
        (old.directory / 'run/sitewright/refuses').unlink()

        self.assertEqual(old.change_leader('start', new)['type'], 'readyToCommit')
        self.assertEqual(old.change_leader('revert'), {'type': 'idle'})
        with new.subscribe(f'site/{old.id}/leader/info') as retained:
            self.assertEqual(retained.next()[1]['data']['ipAddress'], old.https['address'])
        old.wait_for_music(LEVEL)
        self.assertEqual(old.files_at_rest().keys(), before)
        self.assertFalse(self.leads(new))

    def test_a_new_leader_whose_service_has_crashed_is_reverted_too(self):
        old, new = self.old, self.new
        self.assertEqual(old.change_leader('start', new)['type'], 'readyToCommit')
        new.crash()
        self.assertEqual(old.change_leader('commit')['error'], 'InvalidStateTransaction')
        old.change_leader('revert')
        self.assertEqual((self.leads(old), self.leads(new)), (True, False))
        self.assertNotIn('Some step(s) of the revert process failed', old.log(UNIT))

    def test_a_device_of_another_authority_gets_nothing(self):
        authority = Authority(self.enterContext(tempfile.TemporaryDirectory()))
        stranger = self.enterContext(Device(https=authority.admit(), programs=[]))
        self.assertEqual(self.old.change_leader('start', stranger)['error'], 'TLSFailure')


if __name__ == '__main__':
    main()
