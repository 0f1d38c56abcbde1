"""The content store with its real player processes, as an installer and the scheduler use it."""

import contextlib
import http.client
import itertools
import json
import os
import random
import socket
import struct
import time
import uuid

from harness import eventually, main
from store import StoreTest, meanwhile, sound


class Player:
    """Speaks for a player process on the store's socket."""

    def __init__(self, site, name):
        self._socket = site.connect('trackvault/player-io/trackvault.sock')
        self._send({'Request': {'id': None, 'data': {'DizoSourceName': name}}})

    def _send(self, message):
        text = json.dumps(message).encode()
        self._socket.sendall(struct.pack('>I', len(text)) + text)

    def _receive(self):
        size, = struct.unpack('>I', self._socket.recv(4, socket.MSG_WAITALL))
        return json.loads(self._socket.recv(size, socket.MSG_WAITALL))

    def next(self):
        self._send({'Request': {'id': 7, 'data': {'GetNextParams': None}}})
        while 'Response' not in (message := self._receive()):
            pass  # the store's own requests expect no answer
        return message['Response']['data']

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self._socket.close()


class Store(StoreTest):
    def test_from_upload_to_sound(self):
        with self.site.websocket('trackvault', '/ws') as client:
            self.assertEqual(client.next()['params']['path'], '')
            track, = self.upload(sound(2, 1111))
            self.site.fault('StartService', error='Broken.', times=1)  # it is asked again
            self.call('db/players', 'create', {'id': 'a', 'data': {}})
            self.schedule('a', 'music')

            def playing():
                message = client.next()
                for change in message if isinstance(message, list) else [message]:
                    if change['params']['path'] == 'state/players/a' and change['params']['body']['status'] == 'Playing':
                        return change['params']['body']['current']
            current = eventually(playing)
        self.assertEqual(current['data']['row']['trackId'], track)
        eventually(lambda: self.played(1111))

        starts = self.site.state('trackvault.service')['starts']
        self.site.kill('trackvault.service')
        eventually(lambda: self.site.state('trackvault.service')['starts'] > starts)
        self.assertIn(track, self.read('db/tracks'))
        self.call('db/players/a', 'remove')
        eventually(lambda: self.site.state('trackvault-player@a.service')['state'] == 'inactive')

    def test_decoding_library_waits_for_the_first_file(self):
        """It takes longer to load than a large database."""
        def is_loaded():
            return 'libav' in self.site.run('cat', f'/proc/{self.site.state("trackvault.service")["pid"]}/maps')[1]
        self.site.stop_unit('trackvault.service')
        self.site.start_unit('trackvault.service')
        self.assertFalse(is_loaded())
        track, = self.upload(sound(3, 1234), tag='length')
        self.assertEqual(self.read(f'db/tracks/{track}')['duration'], 3_000_000_000)
        self.assertTrue(is_loaded())

    def test_removed_players_can_be_made_again(self):
        """At once, while the device is still stopping their processes."""
        self.upload(sound(2, 1111))
        for name in 'first', 'second':
            self.call('db/players', 'create', {'id': name, 'data': {}})
        self.schedule('second', 'music')
        self.wait_for_player('second', 'Playing')
        self.site.fault('StopService', delay=0.5)
        for name in 'first', 'second':
            self.call(f'db/players/{name}', 'remove')
        for name in 'first', 'second':
            self.call('db/players', 'create', {'id': name, 'data': {}})
        self.schedule('second', 'music')
        self.wait_for_player('second', 'Playing')
        self.site.fault('StopService')

    def test_only_removed_players_give_their_sources_back(self):
        """Also one whose process is still being stopped when the store ends."""
        for name in 'goes', 'stays':
            self.call('db/players', 'create', {'id': name, 'data': {}})
        eventually(lambda: ['{"Name":"stays"}'] in self.site.calls('Register'))
        before = len(self.site.calls('Unregister'))
        self.site.fault('StopService', delay=1)
        self.addCleanup(self.site.fault, 'StopService')
        self.call('db/players/goes', 'remove')
        self.site.stop_unit('trackvault.service')
        self.assertEqual(self.site.calls('Unregister')[before:], [['{"Name":"goes"}']])

    def test_players_register_with_a_new_routing_service(self):
        """It knows no source of the one before."""
        self.call('db/players', 'create', {'id': 'routed', 'data': {}})
        eventually(lambda: 'routed' in self.site.service('mix_desk', 'subdevices'))
        self.site.service('mix_desk', 'restart')
        eventually(lambda: 'routed' in self.site.service('mix_desk', 'subdevices'))

    def test_report_may_be_read_in_part(self):
        self.upload(*(sound(0.1, level) for level in range(20)), tag='report')
        self.assertEqual(self.site.run('sh', '-c', 'trackvault -S > /dev/full'), (0, ''))

    def test_report_holds_whatever_clients_wrote(self):
        radio = str(uuid.uuid4())
        self.call('db/streams', 'create', {'id': radio, 'data': {
            'url': 'http://a', 'proxy': {'kind': 'UseDefault'}, 'clientData': {'name': 'Radio \0'}}})
        self.upload(sound(0.1, 1))  # which writes the file
        report = self.site.run('trackvault', '-S')[1]
        self.call(f'db/streams/{radio}', 'remove')
        self.assertIn('announcement slots', report)

    def test_database_can_be_read_again(self):
        """It holds a stream deeper than the request did, and readers refuse what nests too deep."""
        def put(levels):
            stream = '{"url": "http://a", "proxy": {"kind": "UseDefault"}, "clientData": %s}' % ('[' * levels + ']' * levels)
            return self.site.http('trackvault', 'PUT', f'/v1/db/streams/{uuid.uuid4()}', stream).status
        self.assertEqual((put(124), put(125)), (201, 400))
        self.site.stop_unit('trackvault.service')
        self.assertEqual(len(self.read('db/streams')), 1)

    def test_players_are_answered_in_time(self):
        """While uploads, edits and readers of the whole state keep the store busy."""
        self.upload(*(sound(0.1, level) for level in range(1, 200)), tag='busy')
        library = str(uuid.uuid4())
        self.call('db/tracklists', 'create', {'id': library, 'data': {
            'tags': {'Specific': ['busy']}, 'library': True, 'rows': [], 'defaultOrder': 'Linear'}})
        self.call('db/players', 'create', {'id': 'probe', 'data': {}})
        self.schedule('probe', library)
        self.site.stop_unit('trackvault-player@probe.service')

        def upload():
            self.upload(sound(20, random.randrange(1000, 30000)), tag='busy')

        def edit():
            self.call('db', 'merge', {'tracklists': {'music': {'clientData': {'number': random.random()}}}})

        def read():
            self.read('db')

        def answer_time():
            time.sleep(0.01)
            begin = time.monotonic()
            self.assertIn('File', player.next())
            return time.monotonic() - begin

        # A second is what the player has left to play. A busy machine spoils some rounds, a store that waits all.
        with meanwhile(upload, upload, edit, read), Player(self.site, 'probe') as player:
            self.assertTrue(any(all(answer_time() < 1 for _ in range(150)) for _ in range(20)))

    def test_crashes_lose_no_upload(self):
        """Killed at any moment, under uploads and edits; ROUNDS says how often."""
        confirmed, levels = {}, itertools.count(1)
        unanswered = contextlib.suppress(OSError, http.client.HTTPException)

        def upload():
            with unanswered:
                data = sound(random.choice([0.1, 3]), next(levels))
                track, = self.upload(data, tag='crash')
                confirmed[track] = data

        def edit():
            with unanswered:
                self.call('db', 'merge', {'tracklists': {'music': {'clientData': {'number': random.random()}}}})

        for _ in range(int(os.environ.get('ROUNDS', 5))):
            with meanwhile(upload, upload, upload, edit):
                time.sleep(random.uniform(0.2, 1))
                self.crash()
            tracks = self.read('db/tracks')
            self.assertLessEqual(confirmed.keys(), tracks.keys())
            for track, data in confirmed.items():
                self.assertEqual(self.site.expect('trackvault', 'GET', f'/db/tracks/{track}/data').body, data)
            files = {path.parent.name + path.name for path in self.site.directory.glob('vereviz/trackvault/storage/tracks/*/*')}
            self.assertEqual(files, {track['signature'] for track in tracks.values()})


class DeletedSite(StoreTest):
    def test_leaves_nothing(self):
        """Also on the card, which takes all music when it is there before the first upload."""
        with self.site.websocket('trackvault', '/ws') as client:
            client.next()
            self.site.ask('insert_card')
            self.assertEqual(client.next()['params']['body'], {'device': {'storageLocation': 'External'}})
        self.upload(sound(1, 3333))
        for name in 'abcde':
            self.call('db/players', 'create', {'id': name, 'data': {}})
        eventually(lambda: len(self.site.calls('Register')) == 5)
        self.site.fault('Unregister', delay=3)
        self.site.settings_file.unlink()
        eventually(lambda: self.site.state('trackvault.service')['state'] == 'inactive')
        for name in 'abcde':
            eventually(lambda: self.site.state(f'trackvault-player@{name}.service')['state'] == 'inactive')
        self.assertEqual(sorted(self.site.calls('Unregister')), [[f'{{"Name":"{name}"}}'] for name in 'abcde'])
        left = [path for folder in ('vereviz/trackvault', 'card') for path in (self.site.directory / folder).rglob('*')
                if path.is_file()]
        self.assertEqual(left, [])


if __name__ == '__main__':
    main()
