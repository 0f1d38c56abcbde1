"""What the recorder's tests stand on: a site with the audio daemon, and ffprobe as the judge of what was recorded."""

import collections
import datetime
import functools
import hashlib
import itertools
import json
import pathlib
import re
import struct
import subprocess
import sys
import tempfile

from harness import SiteTest

PLATFORM = pathlib.Path(__file__).resolve().parent.parent / 'platform'
sys.path += [str(PLATFORM / name) for name in ('audio_daemon', 'recording_manager', 'bus')]
import soundcored
from recording_manager import RECEIVER, Recorder  # noqa: F401: tests expect it
from services.recordings import stored

Packet = collections.namedtuple('Packet', 'time digest')
IN_STEP = ['-b', 60_000]  # so that one of two streams waits for the other, however far a busy machine lets it lag


def probe(content, key=None):
    """{'audio' or 'video': its packets}; ffprobe must have nothing to complain of."""
    with tempfile.NamedTemporaryFile() as file:
        file.write(content)
        file.flush()
        judged = subprocess.run(['ffprobe', '-v', 'error', *(['-decryption_key', key] if key else []), '-of', 'json',
                                 '-show_data_hash', 'md5', '-show_entries', 'packet=codec_type,pts_time,data_hash',
                                 file.name], capture_output=True, text=True)
    assert judged.returncode == 0 and not judged.stderr, judged.stderr
    streams = collections.defaultdict(list)
    for packet in json.loads(judged.stdout)['packets']:
        streams[packet['codec_type']].append(Packet(float(packet['pts_time']), packet['data_hash'][4:]))
    return streams


@functools.cache
def heard(codec):
    """The digests of the daemon's packets."""
    return [hashlib.md5(packet).hexdigest() for packet in soundcored.track(codec)[1]]


def boxes(content):
    """Type, offset and bytes of each box of an MP4 file."""
    at = 0
    while at < len(content):
        size, kind = struct.unpack_from('>I4s', content, at)
        assert 8 <= size <= len(content) - at, 'a box is cut'
        yield kind.decode(), at, content[at:at + size]
        at += size


def segments_of_upload(content):
    """Each as a file of its own. In MP4 offsets count from the upload's start, so what came before is padding."""
    if content[4:8] != b'ftyp':
        starts = [found.start() for found in re.finditer(rb'\x1a\x45\xdf\xa3.{1,40}matroska', content, re.DOTALL)]
        return [content[start:end] for start, end in itertools.pairwise([*starts, len(content)])]
    starts = [at for kind, at, _ in boxes(content) if kind == 'ftyp']
    return [(struct.pack('>I4s', start, b'free').ljust(start, b'\0') if start else b'') + content[start:end]
            for start, end in itertools.pairwise([*starts, len(content)])]


def seconds(text):
    return datetime.datetime.strptime(text, '%Y%m%dT%H%M%S.%f%z').timestamp()


class RecorderTest(SiteTest):
    site_options = {'programs': ['soundcored.service']}

    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        cls.entered = cls.site.entered('env', '-u', 'LD_PRELOAD',  # no sound card is needed
                                       'LD_LIBRARY_PATH=/run/build/lib:/run/build/lib/video:/run/readers')

    @classmethod
    @functools.cache
    def film(cls, encoder='libx264', *more):
        """Half a minute with a key frame every second: its path in the site, and its packets' digests."""
        path = cls.site.directory / f'run/film-{abs(hash((encoder, more)))}.mp4'
        subprocess.run(['ffmpeg', '-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=64x64:r=10:d=30', *more,
                        '-c:v', encoder, '-g', '10', path], check=True, stderr=subprocess.DEVNULL)
        return f'/run/{path.name}', {kind: [packet.digest for packet in packets]
                                     for kind, packets in probe(path.read_bytes()).items()}

    def recorder(self, *options, stream=''):
        return self.enterContext(Recorder(*options, stream=stream, entered=self.entered))

    def record(self, *options, stream='', status=0):
        """One that ends by itself."""
        recorder = self.recorder(*options, stream=stream)
        self.assertEqual(recorder.wait(), status, recorder.log())
        return recorder

    def fault(self, method, **fault):
        self.site.fault(method, **fault)
        self.addCleanup(self.site.fault, method)

    def recording(self, recorder):
        """As the receiver has it, if it has."""
        return next((found for found in stored(self.site.directory / 'recordings') if found['id'] == recorder.id), None)

    def segments(self, recorder, closed=True):
        """The contents of all that were handed over, of which each must begin where the last one of its track ended."""
        recording = self.recording(recorder) or {'tracks': {}, 'segments': [], 'stop': None}
        for track in recording['tracks']:
            own = [segment for segment in recording['segments'] if segment['track'] == track]
            self.assertEqual([segment['number'] for segment in own], list(range(len(own))))
            self.assertEqual([segment['stop'] for segment in own[:-1]], [segment['start'] for segment in own[1:]])
        if closed is not None:
            self.assertEqual(recording['stop'] is not None, closed, recorder.log())
        return [pathlib.Path(recording['folder'], segment['file']).read_bytes() for segment in recording['segments']]

    def upload(self, name):
        return segments_of_upload((self.site.directory / f'uploads/{name}.clip').read_bytes())

    def assert_unbroken(self, segments, sources, keys=None):
        """The segments hold a stretch of each source, every packet once and in order. Returns {kind: that stretch}."""
        found, stretches = collections.defaultdict(list), {}
        for content, key in zip(segments, keys or itertools.repeat(None)):
            for kind, packets in probe(content, key).items():
                found[kind] += [packet.digest for packet in packets]
        self.assertEqual(set(found), set(sources))
        for kind, digests in found.items():
            self.assertTrue(digests[0] in sources[kind], f'the first {kind} packet was never sent')
            first = sources[kind].index(digests[0])
            sent = itertools.islice(itertools.cycle(sources[kind]), first, first + len(digests))
            self.assertTrue(digests == list(sent), f'{kind} is broken')
            stretches[kind] = range(first, first + len(digests))
        return stretches
