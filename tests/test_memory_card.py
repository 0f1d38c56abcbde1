"""The memory card as a shop sees it: put in, pulled out, put back, full. Its music plays whenever it is there."""

from harness import Failed, eventually, main
from store import StoreTest, sound


class MemoryCard(StoreTest):
    def content(self, track):
        """The status and the size of what a client downloads."""
        reply = self.site.http('trackvault', 'GET', f'/db/tracks/{track}/data')
        return reply.status, len(reply.body)

    def migrate(self):
        try:
            return self.call('device/storageLocation', 'migrateToExternal')
        except Failed:
            return None

    def available(self):
        return [track['available'] for track in self.read('state/tracks').values()]

    def test_music_lives_on_the_card(self):
        tracks = self.upload(sound(1, 1), sound(2, 2))
        self.assertEqual(self.read('device')['storageLocation'], 'Internal')

        # The storage service fails at first; nobody announces the card again.
        self.site.fault('SetupStorage', error='Broken.', times=1)
        self.site.ask('insert_card', megabytes=20)
        eventually(self.migrate)
        self.assertEqual(len(self.site.calls('SetupStorage')), 2)
        self.assertEqual(self.read('device')['storageLocation'], 'External')
        self.assertEqual(list((self.site.directory / 'vereviz/trackvault/storage').rglob('*.*')), [])
        self.assertEqual(self.content(tracks[1]), (200, 384044))

        # Full: what fits is taken, the rest is refused, and nothing is lost.
        big = sound(60, 3)
        stored = self.upload(big)
        refused = self.site.http('trackvault', 'POST', '/upload/music', big,
                                 {'Content-Type': 'multipart/form-data; boundary=b'})
        self.assertEqual(refused.json()['errors'][0]['reason'], 'NotEnoughStorageSpace')

        self.call('db/players', 'create', {'id': 'shop', 'data': {}})
        self.schedule('shop', 'music')
        self.wait_for_player('shop', 'Playing')
        for restarts in True, False:
            self.site.ask('pull_card')
            eventually(lambda: self.read('state/players/shop')['status'] != 'Playing')
            eventually(lambda: self.available() == [False] * 3)
            self.assertEqual(self.content(stored[0])[0], 409)
            if restarts:
                self.site.kill('trackvault.service')
                self.assertEqual(self.available(), [False] * 3)
            self.site.ask('insert_card')
            self.wait_for_player('shop', 'Playing')
            eventually(lambda: self.available() == [True] * 3)
        self.assertEqual(self.content(stored[0]), (200, len(big)))
        self.assertFalse(any(track['broken'] for track in self.read('db/tracks').values()))


if __name__ == '__main__':
    main()
