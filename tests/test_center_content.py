"""Music that the center sends: it posts the content, tells the files' addresses when asked, and serves the files."""

import http.server
import json
import threading
import uuid

from harness import EXTERNAL_BROKER, eventually, main
from store import StoreTest, sound


class CenterContent(StoreTest):
    def test_tracks_arrive_by_themselves(self):
        music = sound(1, 7)

        class Files(http.server.BaseHTTPRequestHandler):
            def do_GET(self):
                self.send_response(200)
                self.send_header('Content-Length', len(music))
                self.end_headers()
                self.wfile.write(music)

            def log_message(self, *_):
                pass
        files = http.server.HTTPServer(('127.0.0.1', 0), Files)
        self.addCleanup(files.server_close)
        self.addCleanup(files.shutdown)
        threading.Thread(target=files.serve_forever, daemon=True).start()

        track, library = str(uuid.uuid4()), str(uuid.uuid4())
        tags = {'Specific': [library]}
        content = {
            'tracks': {track: {'filename': 'a.wav', 'tags': tags, 'signature': None, 'sizeBytes': len(music),
                               'title': 'Noon', 'artist': None, 'album': None, 'duration': 1000}},
            'tracklists': {library: {'tags': tags, 'library': True, 'defaultOrder': 'Linear',
                                     'rows': [{'id': str(uuid.uuid4()), 'trackId': track}]}},
            'trigger_actions': {}}
        self.call('db/allowApiCallsOverExternalMqtt', 'set', True)
        with self.site.subscribe('center/command/content-urls/rpc', broker=EXTERNAL_BROKER) as questions:
            replies = []
            post = threading.Thread(target=lambda: replies.append(
                self.site.http('trackvault', 'POST', '/internal/center-content', content, timeout=60)))
            post.start()
            _, question = questions.next()
            request = question['message']['Request']
            self.assertEqual(request['method'], {'GetTrackUrls': {'trackIds': [track]}})
            address = f'http://127.0.0.1:{files.server_port}/a'
            self.site.publish(question['mqttReturnTopic'], {
                'timestamp': 0, 'apiVersion': '1.0.0', 'message': {
                    'OkResponse': {'context': request['context'], 'data': {'tracks': {track: {'url': address}}}}},
            }, broker=EXTERNAL_BROKER)
            post.join()
        self.assertEqual(replies[0].status, 201, replies[0].body)

        self.site.kill('trackvault.service')
        eventually(lambda: self.site.state('trackvault.service')['starts'] == 2)
        stored = self.read(f'db/tracks/{track}')
        self.assertEqual((stored['title'], stored['duration']), ('Noon', 1_000_000_000))
        self.assertEqual(self.site.http('trackvault', 'GET', f'/db/tracks/{track}/data').body, music)


if __name__ == '__main__':
    main()
