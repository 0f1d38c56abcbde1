"""The leader moves from one device to another, over HTTPS."""

import gzip
import itertools
import os
import socket
import ssl
import tempfile
import threading
import unittest

from harness import EXTERNAL_BROKER, eventually, main
from replication import UNIT, Device

from members import Authority

LEVEL = 3333

# GCC 12's leak check guesses where the thread-local data of a module like GLib's TLS back end lies, and crashes on it.
os.environ.setdefault('ASAN_OPTIONS', 'intercept_tls_get_addr=0')


def reply(status, *headers, body=b''):
    lines = f'HTTP/1.1 {status}', *headers, f'Content-Length: {len(body)}', 'Connection: close'
    return [''.join(f'{line}\r\n' for line in lines).encode() + b'\r\n' + body]


class OddLeader:
    """A member of the site that answers whatever it is asked with the next of its replies, each an iterable of pieces,
    and then with 500."""

    def __init__(self, https, folder):
        self.https, self.replies, self.requests = https, iter(()), []
        certificate = os.path.join(folder, 'odd.pem')
        with open(certificate, 'w') as file:
            file.write(https['certificate'] + https['key'])
        self._tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        self._tls.load_cert_chain(certificate)
        host, port = https['address'].split(':')
        self._door = socket.create_server((host, int(port)))
        threading.Thread(target=self._run, daemon=True).start()

    def _run(self):
        while True:
            try:
                with self._tls.wrap_socket(self._door.accept()[0], server_side=True) as client:
                    self.requests.append(client.recv(65536))
                    for piece in next(self.replies, reply('500 No')):
                        client.sendall(piece)
            except OSError:  # it had enough
                pass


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

    def test_a_move_that_nobody_drives_any_more_is_taken_back(self):
        old, new = self.old, self.new
        for crashed, patience in (new, 60), (old, 300):  # the other one looks every 30 s, or has waited for 3 min
            self.assertEqual(old.change_leader('start', new)['type'], 'readyToCommit')
            old.fault('StartService', error='Slow.', times=1)
            crashed.crash()
            eventually(lambda: (self.leads(old), self.leads(new)) == (True, False), patience)
            old.wait_for_music(LEVEL)
            for device in old, new:
                eventually(lambda: device.status('changeLeader') == {'type': 'idle'}, 60)

    def test_a_device_of_another_authority_gets_nothing(self):
        authority = Authority(self.enterContext(tempfile.TemporaryDirectory()))
        stranger = self.enterContext(Device(https=authority.admit(), programs=[]))
        self.assertEqual(self.old.change_leader('start', stranger)['error'], 'TLSFailure')


class OddReplies(unittest.TestCase):
    def test_none_ends_the_old_leader_or_fills_its_memory(self):
        folder = self.enterContext(tempfile.TemporaryDirectory())
        authority = Authority(folder)
        programs = ['zoa-edge-replicate.socket', 'sitewright.service']
        old = self.enterContext(Device(https=authority.admit(), programs=programs))
        new = OddLeader(authority.admit(), folder)
        old.request('GET', '/status')
        pid = old.state(UNIT)['pid']

        def challenge(parameters):
            return reply('401 No', f'WWW-Authenticate: Digest {parameters}')
        sound = challenge('realm="r", nonce="n", algorithm=MD5-sess')
        packed = reply('200 OK', 'Content-Encoding: gzip', body=gzip.compress(bytes(2 << 20)))
        long = itertools.chain([b'HTTP/1.1 200 OK\r\n\r\n'], itertools.repeat(bytes(1 << 20), 100))
        interim = itertools.repeat(b'HTTP/1.1 102 Wait\r\n\r\n', 100000)
        # The last line of each is what the revert gets.
        for error, *replies in (('Unauthorized', challenge('realm="r"'),
                                 challenge('nonce="n"')),
                                ('Unauthorized', sound, reply('401 No'),
                                 sound, challenge('realm="r", algorithm=MD5-sess, stale=true')),
                                ('UnknownError', packed, reply('200 OK'), reply('500 No'),
                                 long, interim)):
            new.replies = iter(replies)
            self.assertEqual(old.change_leader('start', new)['error'], error)
            old.change_leader('revert')
            self.assertEqual((old.state(UNIT)['pid'], next(new.replies, None)), (pid, None))
        self.assertTrue(any(b'\r\nAuthorization: Digest username="admin"' in request for request in new.requests))
        self.assertTrue(any(request.startswith(b'PUT ') for request in new.requests), 'The packed reply was unpacked.')
        self.assertTrue(next(long, None) and next(interim, None), 'It never had enough.')

    def test_a_new_leader_that_hangs_holds_the_old_one_up_for_a_minute_only(self):
        folder = self.enterContext(tempfile.TemporaryDirectory())
        authority = Authority(folder)
        old = self.enterContext(Device(https=authority.admit()))
        with open(old.directory / 'vereviz/trackvault/storage/long', 'wb') as file:
            file.truncate(100 << 20)  # more than the kernel takes
        new, goes_on = OddLeader(authority.admit(), folder), threading.Event()
        new.replies = iter([reply('200 OK'), reply('200 OK'), iter(goes_on.wait, True)])  # it takes no more of the upload
        self.assertEqual(old.change_leader('start', new)['error'], 'UnknownError')
        self.assertEqual(old.request('POST', '/changeLeader/revert').status, 202)
        eventually(lambda: old.state('cuecaster.service')['state'] == 'active', 30)
        goes_on.set()


if __name__ == '__main__':
    main()
