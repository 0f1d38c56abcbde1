"""What tests of the replication service share: a device as its installer sees it, through its web server."""

import contextlib
import hashlib
import io
import os
import struct
import tarfile
import tempfile

from harness import Site, eventually
from store import sound

import sample

PREFIX = '/quirn/zoa-edge-replicate'
SOCKET = 'zoa-edge-replicate/httpproxy'
UNIT = 'zoa-edge-replicate.service'
BOOT_REVERT = 'zoa-edge-replicate-revert.service'
PROGRAMS = [BOOT_REVERT, 'zoa-edge-replicate.socket', 'sitewright.service', 'trackvault.service', 'cuecaster.service',
            'zoa-edge-api.service']
BOUNDARY = 'b0undary'
FORM = {'Content-Type': f'multipart/form-data; boundary={BOUNDARY}'}
PATIENCE = 120
ACCOUNTS = os.geteuid() == 0  # with one account for all, no fault of rights shows

# The service flushes whole file systems, and a build beside the tests keeps the disk busy.
if os.access('/dev/shm', os.W_OK):
    tempfile.tempdir = '/dev/shm'


def form(archive, field='file'):
    head = f'--{BOUNDARY}\r\nContent-Disposition: form-data; name="{field}"; filename="site.eec"\r\n\r\n'
    return head.encode() + archive + f'\r\n--{BOUNDARY}--\r\n'.encode()


def unfinished(method, path, begin):
    """The bytes of an upload whose rest never comes."""
    return (f'{method} {path} HTTP/1.1\r\nHost: device\r\nContent-Length: 9000000\r\n'
            f'Content-Type: {FORM["Content-Type"]}\r\n\r\n').encode() + begin


def unpacked(archive):
    with tarfile.open(fileobj=io.BytesIO(archive)) as tar:
        return {entry.name: tar.extractfile(entry).read() for entry in tar if entry.isfile()}


class Device(Site):
    def __init__(self, **options):
        super().__init__(**{'programs': PROGRAMS, **options})

    def request(self, method, path, body=None, headers=()):
        return self.http('web', method, PREFIX + path, body, headers, timeout=PATIENCE)

    def reply_to(self, request):
        """All that comes back for these bytes on the service's own socket."""
        reply = b''
        with self.connect(SOCKET) as client, contextlib.suppress(ConnectionResetError):  # with a part left unread
            client.sendall(request)
            while piece := client.recv(65536):
                reply += piece
        return reply

    def status(self, part):
        return self.request('GET', '/status').json()[part]

    def settled(self):
        """The result of an export or import, once it has come to rest."""
        resting = 'idle', 'importSuccess', 'fatalError'
        eventually(lambda: self.status('exportImport')['currentState']['type'] in resting, PATIENCE)
        status = self.status('exportImport')
        return status['currentState']['type'], *status['acknowledgeableResult'].values()

    def export(self, with_audio=True):
        id = self.request('POST', '/export', {'includeAudioFiles': with_audio}).json()['id']
        reply = self.request('GET', f'/export/{id}')
        assert (reply.status, self.settled()) == (200, ('idle', 'exportSuccess')), reply.body[:200]
        return reply.body

    def upload(self, body, headers=FORM):
        return self.request('POST', '/import/dezuConfiguration', body, headers)

    def change_leader(self, step, to=None, **changes):
        """Its status when the sequence has ended."""
        body = to and {'newLeaderAddress': to.https['address'], 'newLeaderUser': to.https['user'],
                       'newLeaderPassword': to.https['password'], 'verifyTlsCertificate': False, **changes}
        reply = self.request('POST', f'/changeLeader/{step}', body)
        assert reply.status == 202, reply.body
        eventually(lambda: self.status('changeLeader')['type'] in ('idle', 'failed', 'readyToCommit'), PATIENCE)
        return self.status('changeLeader')

    def add_track(self, level):
        song = self.directory / 'song.wav'
        song.write_bytes(sound(2, level))
        sample.upload(self, 'music', [song])

    def play_all_day(self, level):
        self.add_track(level)
        sample.execute(self, 'create', 'db/players', {'id': sample.PLAYER, 'data': {}})
        self.expect('cuecaster', 'PUT', '/configuration/schedules/music', {
            'niceName': 'Music', 'owner': 'test', 'enabled': True,
            'applyTo': [{'service': 'trackvault', 'schedulableInstance': sample.PLAYER}],
            'entries': {'day': {'activityIds': ['music'], 'defaultIndex': 0, 'events': {
                'AbsoluteEvents': {'day': {'Interval': {'start': '00:00', 'end': '23:59:59'}}}}}}})
        self.wait_for_music(level)

    def wait_for_music(self, level):
        """That level comes out of the sound card from now on."""
        def recordings():
            return {path: path.read_bytes() for path in (self.directory / 'sound').glob('*.wav')}
        before = recordings()
        wanted = struct.pack('<hh', level, level) * 1000
        eventually(lambda: any(wanted in data[len(before.get(path, b'')):] for path, data in recordings().items()), 60)

    def files(self):
        """A digest of each file of the site, the audio included."""
        folders = [*(f'vereviz/{name}' for name in ('zuzov-idiz', 'trackvault', 'cuecaster', 'zoa-edge-api',
                                                    'zoa-edge-replicate')), 'card']
        return {str(path.relative_to(self.directory)): hashlib.sha1(path.read_bytes()).hexdigest()
                for folder in folders for path in (self.directory / folder).rglob('*') if path.is_file()}

    def files_at_rest(self):
        """While the services are stopped, and have written all that they know."""
        # Neither a start nor the music waits for it.
        eventually(lambda: self.state('zoa-edge-api.service')['state'] != 'activating', PATIENCE)
        assert self.request('POST', '/services/stop').status == 200
        files = self.files()
        leads = 'vereviz/zuzov-idiz/v2_configuration.json' in files
        assert self.request('POST', '/services/start' if leads else '/services/startfollower').status == 200
        return files

    def crash(self):
        """Of the replication service alone."""
        starts = self.state(UNIT)['starts']
        self.kill(UNIT)
        eventually(lambda: self.state(UNIT)['starts'] > starts, 60)

    def restart(self):
        """The same files on a machine that boots anew."""
        kept, self._keep = self._keep, True
        self.close()
        self._keep = kept
        self.start()
