"""Music that the center sends: it posts the content, tells the files' addresses when asked, and serves the files."""

import json

from harness import eventually, main
from center import Center, new_id
from store import StoreTest, sound

PATH = '/internal/center-content'


class CenterContent(StoreTest):
    def setUp(self):
        self.center = self.enterContext(Center(self.site))
        self.call('db/allowApiCallsOverExternalMqtt', 'set', True)
        self.music = sound(1, 7)
        self.track, self.library = self.center.add_track(self.music)['trackId'], new_id()
        tags = {'Specific': [self.library]}
        self.content = {
            'tracks': {self.track: {'filename': 'a.wav', 'tags': tags, 'signature': None, 'sizeBytes': len(self.music),
                                    'title': 'Noon', 'artist': None, 'album': None, 'duration': 1000}},
            'tracklists': {self.library: {'tags': tags, 'library': True, 'defaultOrder': 'Linear',
                                          'rows': [{'id': new_id(), 'trackId': self.track}]}},
            'trigger_actions': {}}

    def test_tracks_arrive_by_themselves(self):
        self.assertEqual(self.site.expect('trackvault', 'POST', PATH, self.content, timeout=60).status, 201)
        self.crash()
        stored = self.read(f'db/tracks/{self.track}')
        self.assertEqual((stored['title'], stored['duration']), ('Noon', 1_000_000_000))
        self.assertEqual(self.site.http('trackvault', 'GET', f'/db/tracks/{self.track}/data').body, self.music)

    def test_content_is_given_up_with_its_client(self):
        self.center.web.faults[f'/{self.track}'] = ['hold']
        body = json.dumps(self.content)
        with self.site.connect('trackvault/httpproxy') as client:
            client.sendall(f'POST {PATH} HTTP/1.1\r\ncontent-length: {len(body)}\r\n\r\n{body}'.encode())
            self.assertTrue(self.center.web.holding.wait(30))
        eventually(lambda: not any((self.site.directory / 'vereviz/trackvault/storage/upload').iterdir()))
        self.assertNotIn(self.library, self.read('db/tracklists'))

    def test_removals_outlive_a_crash(self):
        """Also where no file goes with them."""
        self.content['tracks'], self.content['tracklists'][self.library]['rows'] = {}, []
        self.content['trigger_actions']['spot'] = {
            'clientData': {}, 'action': {'PlayTracklistSlotThenPause': {'id': self.library, 'numberOfTracks': 1}}}
        self.site.expect('trackvault', 'POST', PATH, self.content)
        for collection, id in ('triggerActions', 'spot'), ('tracklists', self.library):
            self.call(f'db/{collection}/{id}', 'remove')
            self.crash()
            self.assertNotIn(id, self.read(f'db/{collection}'))


if __name__ == '__main__':
    main()
