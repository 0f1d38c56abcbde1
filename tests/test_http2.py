"""The services' doors speak HTTP/2 to a client that begins with it; here the store's, with curl and h2load."""

import json
import socket
import subprocess

from harness import main
from store import StoreTest, sound

PREFACE = b'PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n'
SETTINGS = bytes([0, 0, 0, 4, 0, 0, 0, 0, 0])


class Http2(StoreTest):
    def command(self, *words):
        return subprocess.run(words, cwd=self.site.directory / 'run', stdout=subprocess.PIPE, timeout=60).stdout

    def curl(self, path, *options):
        """The status and the body."""
        said = self.command('curl', '-s', '--http2-prior-knowledge', '--unix-socket', 'trackvault/httpproxy',
                            '-w', '%{http_version} %{http_code}', *options, f'http://localhost{path}')
        self.assertEqual(said[-5:-3], b'2 ', said[-200:])
        return int(said[-3:]), said[:-5]

    def test_bodies_stream_both_ways(self):
        music, file = sound(30, 77), self.site.directory / 'song.wav'
        file.write_bytes(music)
        for options in [], ['-H', 'Expect: 100-continue']:
            status, body = self.curl('/upload/music', '-F', f'file=@{file}', *options)
            self.assertEqual(status, 200, body)
        address = f'/db/tracks/{json.loads(body)[0]["track_id"]}/data'
        self.assertTrue(self.curl(address) == (200, music))
        self.assertEqual(self.curl(address, '-r', '10-99'), (206, music[10:100]))
        self.assertEqual(self.curl('/v1/db/nothing', '--data-binary', f'@{file}')[0], 405)  # left unread

    def test_songs_dropped_into_a_page_arrive_whole(self):
        """A browser sends them all at once."""
        song, form = sound(5, 78), self.site.directory / 'form'
        form.write_bytes(b'--b\r\nContent-Disposition: form-data; name=f; filename=a.wav\r\n\r\n' + song + b'\r\n--b--\r\n')
        said = self.command('h2load', '-n', '100', '-m', '100', '-B', 'unix:trackvault/httpproxy', '-d', str(form),
                            '-H', 'Content-Type: multipart/form-data; boundary=b', 'http://localhost/upload/page')
        self.assertIn(b'status codes: 100 2xx', said)
        track, = (id for id, track in self.read('db/tracks').items() if track['tags'] == {'Specific': ['page']})
        self.assertTrue(self.curl(f'/db/tracks/{track}/data') == (200, song))

    def test_limits_are_the_same(self):
        large = self.site.directory / 'large'
        large.write_bytes(bytes(33 << 20))
        self.assertEqual(self.curl('/execute', '-H', 'Content-Type:', '--data-binary', f'@{large}')[0], 413)
        self.assertEqual(self.curl('/v1/db', *[f'-Hx{number}: y' for number in range(2000)])[0], 431)

    def test_a_hundred_streams_get_their_answers(self):
        said = self.command('h2load', '-n', '1000', '-m', '100', '-B', 'unix:trackvault/httpproxy',
                            'http://localhost/v1/db/tracklists')
        self.assertIn(b'status codes: 1000 2xx', said)

    def test_garbage_costs_its_own_connection(self):
        self.read('db')
        starts = self.site.state('trackvault.service')['starts']
        for garbage in b'GET / HTTP/1.1\r\n\r\n', SETTINGS + b'\0\0\4\1\4\0\0\0\1\xff\xff\xff\xff':
            with self.site.connect('trackvault/httpproxy') as connection:
                connection.sendall(PREFACE + garbage)
                self.assertLess(len(connection.recv(1000, socket.MSG_WAITALL)), 1000)  # it has ended
        self.assertEqual(self.curl('/v1/db/players'), (200, b'{}'))
        self.assertEqual(self.site.state('trackvault.service')['starts'], starts)


if __name__ == '__main__':
    main()
