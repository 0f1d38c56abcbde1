"""takebox_av with the audio daemon, a manager and the receivers on the bus; ffprobe and openssl judge what it wrote."""

import fcntl
import hashlib
import os
import pathlib
import signal
import ssl
import struct
import subprocess
import termios
import time
import uuid

from harness import eventually, main
from recordings import IN_STEP, RecorderTest, boxes, heard, probe, seconds, soundcored

from recording_manager import ABORT, MEMORY_STATUS, RECEIVER, SETUP_RESULT, STATISTICS, STOP, STOP_NOW

AAC_PACKET = 1024 / 48000
KEY, KEY_ID = '000102030405060708090a0b0c0d0e0f', '00112233-4455-6677-8899-aabbccddeeff'
FIXED_KEY = ['-c', 'cmaf', '--encryption-fixed-key', KEY, '--encryption-fixed-key-id', KEY_ID]
SHORT = ['--segment-duration', '1,2,4']
FOUR_SECONDS = [*SHORT, '--stop-on-start', '-p', 4000]


def waiting(pipe):
    """How many bytes."""
    return struct.unpack('i', fcntl.ioctl(pipe, termios.FIONREAD, bytes(4)))[0]


class Recorder(RecorderTest):
    def audio(self, recorder, closed=True):
        """Which of the daemon's AAC packets were handed over."""
        return self.assert_unbroken(self.segments(recorder, closed), {'audio': heard('aac')})['audio']

    def wait_for_segments(self, recorder, count):
        eventually(lambda: len((self.recording(recorder) or {}).get('segments', [])) >= count, 30)

    def wait_for_log(self, recorder, text):
        eventually(lambda: text in recorder.log(), 30)

    # What it writes

    def test_every_packet_arrives_once(self):
        outputs = {'storage': [], 'destination': ['-d', 'cloud'], 'upload': ['-u', 'all']}
        for codec, container, output in [
                ('aac', 'matroska', 'upload'), ('aac', 'mp4', 'storage'), ('aac', 'cmaf', 'destination'),
                ('opus', 'matroska', 'destination'), ('opus', 'mp4', 'upload'), ('opus', 'cmaf', 'upload'),
                ('mulaw', 'matroska', 'storage'), ('pcm', 'matroska', 'storage')]:
            with self.subTest(codec=codec, container=container, output=output):
                recorder = self.record('-c', container, *SHORT, *outputs[output],
                                       stream=f'audiocodec={codec}&speed=0&packets=250')
                segments = self.upload('all') if output == 'upload' else self.segments(recorder)
                self.assertEqual(len(segments), 3)
                self.assertEqual(self.assert_unbroken(segments, {'audio': heard(codec)}), {'audio': range(249)})
                if output != 'upload':
                    self.assertEqual([name for name, *_ in self.site.ask('calls')[-2:]], ['StopSpan', 'StopRecording'])
                    first = probe(segments[1])['audio'][0].time
                    self.assertAlmostEqual(first, 2 if container == 'cmaf' else 0, delta=0.03)

    def test_video_beside_audio(self):
        path, film = self.film()
        self.site.service('recordings', 'want_key_frames', True)
        self.addCleanup(self.site.service, 'recordings', 'want_key_frames', False)
        for container, tracks in ('matroska', ['V1']), ('cmaf', ['V1', 'A1']):
            with self.subTest(container):
                recorder = self.record('-c', container, *FOUR_SECONDS, *IN_STEP, stream=f'videofile={path}&speed=10')
                found = self.assert_unbroken(self.segments(recorder), {**film, 'audio': heard('aac')})
                self.assertEqual(found['video'], range(40))
                recording = self.recording(recorder)
                self.assertEqual(list(recording['tracks']), tracks)
                first = recording['segments'][0]
                self.assertAlmostEqual(seconds(first['stop']) - seconds(first['start']), 2, delta=0.002)
                self.assertIn('video reader: a key frame is wanted', recorder.log())

    def test_a_network_device_brings_both_streams(self):
        path, film = self.film('libx264', '-f', 'lavfi', '-i', 'anoisesrc=d=30', '-bf', '2')
        (self.site.directory / 'run/readers').mkdir()
        (self.site.directory / 'run/readers/librtsp-reader.so.0').symlink_to('/run/build/lib/video/libkvf-reader.so.0')
        for container in 'matroska', 'mp4', 'cmaf':
            with self.subTest(container):
                recorder = self.record('-c', container, *FOUR_SECONDS, stream=f'device={path}&speed=10')
                segments, begins = self.segments(recorder), {}
                self.assert_unbroken(segments, film)
                self.assertEqual(self.recording(recorder)['source'], path)
                for kind, packets in (found for content in segments for found in probe(content).items()):
                    begins.setdefault(kind, packets[0].time)
                # FFmpeg shows the reordered frames of CMAF one frame late.
                self.assertAlmostEqual(begins['video'], begins['audio'], delta=0.11)

        # Its video falls silent within the post duration, while the audio goes on.
        path, _ = self.film('libx264', '-f', 'lavfi', '-i', 'anoisesrc=d=30', '-vf', 'trim=duration=1')
        recorder = self.record(*FOUR_SECONDS, stream=f'device={path}&speed=10')
        self.assertIn('no packet in the post duration', recorder.log())

    def test_an_upload_counts_each_segment_from_its_own_start(self):
        self.record('-u', 'sized', '--segment-size', '0,20000,20000', stream='audiocodec=mulaw&speed=0&packets=300')
        self.assertEqual(len(self.upload('sized')), 3)

    # As the manager drives it

    def test_pre_and_post_duration_have_no_hole_while_the_receiver_is_slow(self):
        self.fault('GetTempFileFd', delay=1, times=1)  # ten seconds of sound
        self.fault('StartNewSpanWithTracks', delay=2)
        recorder = self.recorder('-n', '-b', 7000, '-p', 3000, '--stop-on-start', '--send-statistics',
                                 stream='speed=10')
        self.assertEqual(recorder.expect(SETUP_RESULT), (1,))

        def buffered():
            recorder.set_limits(3_000_000, 3_000_000)
            return recorder.expect(MEMORY_STATUS)[4]
        eventually(lambda: buffered() >= 7_000_000, 30)
        self.assertTrue(eventually(lambda: dict(recorder.heard).get(STATISTICS))[3])
        self.assertIsNone(self.recording(recorder))
        recorder.start('Dörr', 'door/open', 1706745599123456)
        self.assertEqual(recorder.wait(), 0)
        self.assertGreater(len(self.audio(recorder)) * AAC_PACKET, 9.95)
        attributes = self.recording(recorder)['attributes']
        self.assertEqual([attributes[name] for name in ('triggeraction', 'triggername', 'triggertime', 'source')],
                         ['Dörr', 'door/open', '20240131235959123', '020000000001'])

    def test_a_stop_can_be_cancelled_and_an_abort_drops_the_open_segment(self):
        recorder = self.recorder(*SHORT, '-p', 600_000, stream='speed=10')
        recorder.send(STOP)
        self.wait_for_log(recorder, 'Stopping with post duration 600000 ms')
        for text in 'Stop cancelled.', 'Starting recording':
            recorder.signal(signal.SIGUSR1)
            self.wait_for_log(recorder, text)
        self.wait_for_segments(recorder, 1)
        recorder.send(ABORT)
        self.assertEqual(recorder.wait(), 0)
        self.assertEqual(len(self.audio(recorder, closed=False)) % 94, 0)

    def test_a_stop_ends_the_wait_for_a_file_and_keeps_what_was_recorded(self):
        recorder = self.recorder(*SHORT, stream='speed=10')
        self.wait_for_segments(recorder, 1)
        asked = len(self.site.calls('GetTempFileFd'))
        self.fault('GetTempFileFd', delay=20)
        eventually(lambda: len(self.site.calls('GetTempFileFd')) > asked)
        recorder.send(STOP_NOW)
        self.assertEqual(recorder.wait(15), 0)
        self.assertGreaterEqual(len(self.audio(recorder)), 94)

    def test_an_upload_that_nobody_reads_holds_no_stop_up(self):
        recorders = {}
        for kind in STOP, ABORT:
            path = self.site.directory / f'uploads/unread-{kind}.clip'
            os.mkfifo(path)
            pipe = os.open(path, os.O_RDONLY | os.O_NONBLOCK)
            self.addCleanup(os.close, pipe)
            recorders[kind] = self.recorder('-u', f'unread-{kind}', stream='audiocodec=pcm&speed=20'), pipe
        for kind, (recorder, pipe) in recorders.items():
            eventually(lambda: waiting(pipe) > 60_000, 30)
            recorder.send(kind)
        for recorder, _ in recorders.values():
            self.assertEqual(recorder.wait(20), 0)

    def test_queued_segments_count_against_the_memory_limit(self):
        self.fault('StartNewSpanWithTracks', delay=7)
        recorder = self.recorder('-d', 'cloud')
        recorder.set_limits(2000, 2000)
        self.assertEqual(recorder.wait(), 0)
        self.assertIn('exceeds max 2000 - stop recording', recorder.log())
        self.assertIsNotNone(self.recording(recorder)['stop'])

    # Encryption

    def assert_nothing_clear(self, segments):
        content = b''.join(segments)
        self.assertFalse(any(packet in content for packet in soundcored.track('aac')[1][:400] if len(packet) > 16))

    def test_a_fixed_key(self):
        path, film = self.film()
        for output in [], ['-u', 'secret']:
            with self.subTest(output):
                recorder = self.recorder(*FIXED_KEY, *FOUR_SECONDS, *IN_STEP, *output, '-n',
                                         stream=f'videofile={path}&speed=4')
                recorder.expect(SETUP_RESULT)
                self.assertNotIn(KEY, pathlib.Path(f'/proc/{recorder.pid}/cmdline').read_text())
                recorder.start()
                self.assertEqual(recorder.wait(), 0)
                segments = self.upload('secret') if output else self.segments(recorder)
                self.assert_unbroken(segments, {**film, 'audio': heard('aac')}, [KEY] * len(segments))
                self.assert_nothing_clear(segments)

    def test_rotating_keys_open_for_each_holder(self):
        def openssl(*words, given=None):
            return subprocess.run(['openssl', *words], cwd=store, input=given, capture_output=True, check=True).stdout
        store = self.site.directory / 'vereviz/certificates'
        store.mkdir(exist_ok=True)
        openssl('req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=a', '-keyout', 'a.key', '-out', 'a')
        openssl('req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256', '-nodes', '-subj', '/CN=c',
                '-keyout', 'c.key', '-out', 'curve')
        openssl('genrsa', '-out', 'b.key', '2048')
        public = openssl('pkey', '-in', 'b.key', '-pubout').decode().replace('\n', '\\n')
        private_keys = {hashlib.sha1(ssl.PEM_cert_to_DER_cert((store / 'a').read_text())).digest(): 'a.key',
                        uuid.UUID(KEY_ID).bytes: 'b.key'}

        recorder = self.record('-c', 'cmaf', *SHORT, '--encryption-rotating-key-duration', 0,
                               *(word for name in ('curve', 'a', 'none') for word in ('--encryption-cert', name)),
                               '--encryption-public-key', public, '--encryption-public-key-id', KEY_ID,
                               stream='speed=0&packets=150')
        segments, keys = self.segments(recorder), []
        for segment in segments:
            moov, = (box for kind, _, box in boxes(segment) if kind == 'moov')
            common, own = (box for kind, _, box in boxes(moov[8:]) if kind == 'pssh')
            self.assertEqual((common[12:16].hex(), own[12:16].hex()), ('1077efec', 'ca774354'))
            self.assertEqual(common[32:48], own[32:48])  # the key's id
            fields, at = [], 56
            while at < len(own):
                size, = struct.unpack_from('>I', own, at)
                fields.append(own[at + 4:at + 4 + size])
                at += 4 + size
            self.assertEqual(fields[::2], list(private_keys))
            key, = {openssl('pkeyutl', '-decrypt', '-inkey', private_keys[holder], '-pkeyopt', 'rsa_padding_mode:oaep',
                            given=wrapped) for holder, wrapped in zip(fields[::2], fields[1::2])}
            keys.append(key.hex())
        self.assertEqual(len(set(keys)), 2)
        self.assertEqual(self.assert_unbroken(segments, {'audio': heard('aac')}, keys), {'audio': range(149)})
        self.assert_nothing_clear(segments)

    # When others fail

    def test_a_silent_daemon_holds_no_stop_up(self):
        for stop in (lambda: recorder.send(STOP), lambda: recorder.signal(signal.SIGTERM), lambda: recorder.leave()):
            recorder = self.recorder(*SHORT, '-p', 500, stream='speed=0&packets=96&end=silence')
            self.wait_for_segments(recorder, 1)
            time.sleep(0.2)
            stop()
            self.assertEqual(recorder.wait(), 0)
            self.assertGreaterEqual(len(self.audio(recorder)), 94)

    def test_a_track_without_a_packet_does_not_hold_the_span_open(self):
        path, film = self.film()
        recorder = self.record('-c', 'cmaf', *FOUR_SECONDS, stream=f'videofile={path}&speed=10&packets=0&end=silence')
        self.assert_unbroken(self.segments(recorder), film)

    def test_a_cut_packet_ends_the_stream_before_the_span_is_there(self):
        self.fault('StartNewSpanWithTracks', delay=0.5)
        recorder = self.record(*SHORT, stream='speed=0&packets=100&end=cut')
        self.assertEqual(self.audio(recorder), range(99))

    def test_a_receiver_that_refuses_ends_the_process(self):
        for method in ('CreateRecordingWithStorage', 'GetTempFileFd', 'StartNewSpanWithTracks', 'AddSegment'):
            with self.subTest(method):
                self.fault(method, error='No.', times=1)
                self.assertIn('No.', self.record(*SHORT, stream='speed=20').log())

    def test_a_segment_that_failed_is_not_handed_over(self):
        self.assertEqual(self.segments(self.record('-c', 'mp4', stream='audiocodec=mulaw')), [])
        self.assertEqual(self.segments(self.record('-c', 'cmaf', '--encryption-cert', 'none')), [])

        self.site.run('mount', '--mkdir', '-t', 'tmpfs', '-o', 'size=40k', 'none', '/run/recordings/small')
        for container in 'matroska', 'mp4', 'cmaf':
            with self.subTest(container):
                recorder = self.record('-s', 'small', '-c', container, stream='speed=0&packets=600')
                self.assertRegex(recorder.log(), 'Failed to write (trailer|frame)')
                self.assertEqual(self.site.run('find', '/run/recordings/small', '-name', '[AV]1-*'), (0, ''))

    def test_a_start_that_fails_tells_why(self):
        for status, text, options, stream in [
                (22, 'Invalid trigger time: noon', ['--trigger-time', 'noon'], ''),
                (22, 'The container format mp4 is not supported', [*FIXED_KEY, '-c', 'mp4'], ''),
                (22, 'must be 16 bytes long', [*FIXED_KEY, '--encryption-fixed-key', 'ab'], ''),
                (22, 'Number of public keys (1) and key ids (0)', ['-c', 'cmaf', '--encryption-public-key', 'a'], ''),
                (19, 'No streams enabled, nothing to do.', ['--trigger-time', 'noon'], 'audio=0'),
                (63, "Failed to open KFP stream: 'BAD REQUEST'", [], 'audiocodec=none'),
                (63, 'Invalid stream options', [], 'a=b 2 /other\n'),
                (79, 'Missing mediadbus argument(s).', ['-o', f'video=0&{RECEIVER.rsplit("&", 1)[0]}'], ''),
                (0, '', ['--stream-test'], '')]:
            with self.subTest(text):
                recorder = self.record(*options, stream=stream, status=status)
                self.assertIn(text, recorder.log())
                self.assertEqual(recorder.expect(SETUP_RESULT), (2 if status else 1,))


if __name__ == '__main__':
    main()
