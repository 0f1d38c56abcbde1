"""What tests of the content store share: its calls as an installer and the scheduler make them, and sound to play."""

import concurrent.futures
import contextlib
import struct
import threading
import uuid

from harness import SiteTest, eventually


def sound(seconds, level):
    """A wave file that holds one level."""
    data = struct.pack('<hh', level, level) * int(seconds * 48000)
    return (b'RIFF' + struct.pack('<I', len(data) + 36) + b'WAVEfmt ' + struct.pack('<IHHIIHH', 16, 1, 2, 48000, 192000, 4, 16)
            + b'data' + struct.pack('<I', len(data)) + data)


@contextlib.contextmanager
def meanwhile(*works):
    """Repeats each of them on a thread of its own until the block ends; what fails there fails the test."""
    ended = threading.Event()

    def repeat(work):
        while not ended.is_set():
            work()
    with concurrent.futures.ThreadPoolExecutor(len(works)) as threads:
        running = [threads.submit(repeat, work) for work in works]
        try:
            yield
        finally:
            ended.set()
    for work in running:
        work.result()


class StoreTest(SiteTest):
    site_options = {'programs': ['trackvault.socket', 'trackvault.service']}

    def call(self, path, method, body=None):
        return self.site.expect('trackvault', 'POST', '/execute',
                                {'jsonrpc': '2.0', 'id': 1, 'method': method, 'params': {'path': path, 'body': body}})

    def read(self, path):
        return self.site.expect('trackvault', 'GET', f'/v1/{path}').json()

    def crash(self, unit='trackvault.service'):
        """Stopped afterwards, so that the next request starts it, and at once."""
        self.site.kill(unit)
        self.site.stop_unit(unit)

    def upload(self, *sounds, tag='music'):
        """The ids of the new tracks."""
        boundary = uuid.uuid4().hex
        parts = [f'--{boundary}\r\nContent-Disposition: form-data; name="file"; filename="song.wav"\r\n\r\n'.encode()
                 + data + b'\r\n' for data in sounds]
        reply = self.site.expect('trackvault', 'POST', f'/upload/{tag}', b''.join(parts) + f'--{boundary}--\r\n'.encode(),
                                 {'Content-Type': f'multipart/form-data; boundary={boundary}'}, timeout=60)
        return [track['track_id'] for track in reply.json()]

    def schedule(self, player, *activities):
        """What the scheduler says when these are the player's ongoing activities."""
        states = {player: {activity: {'scheduleId': 's', 'scheduleEntryId': 'e'} for activity in activities}}
        self.site.publish(f'site/{self.site.id}/scheduling/trackvault/state', states, retain=True)

    def played(self, level, frames=1000):
        """Whether that level came out of the sound card, from whichever player."""
        return any(struct.pack('<hh', level, level) * frames in recording.read_bytes()
                   for recording in self.site.directory.glob('sound/subdevice-*.wav'))

    def wait_for_player(self, name, status):
        def current():
            state = self.read(f'state/players/{name}')
            return state['status'] == status and (state['current'] or True)
        return eventually(current)
