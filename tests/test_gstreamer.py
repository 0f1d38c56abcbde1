"""The GStreamer elements in a real pipeline, on what the recorder has stored and on the site's sound card."""

import concurrent.futures
import functools
import json
import pathlib
import re
import secrets
import shutil
import subprocess
from datetime import datetime, timedelta

from harness import eventually, main
from recordings import IN_STEP, RecorderTest

CHECKS = ['env', 'G_DEBUG=fatal-warnings', '/usr/bin/python3', '-B', '/run/source/tests/gstreamer_checks.py']


class ElementTest(RecorderTest):
    def check(self, *words):
        code, output = self.site.run(*CHECKS, *map(str, words))
        self.assertEqual(code, 0, output[-3000:])
        return output

    def stored(self, codec, container, video=False):
        """Five seconds in three segments."""
        film = f'&videofile={self.film("libx264", "-bf", "0")[0]}' if video else ''
        recorder = self.record('-c', container, '--segment-duration', '1,2,4', '--stop-on-start', '-p', 5000, *IN_STEP,
                               stream=f'audiocodec={codec}{film}&speed=8')
        return self.recording(recorder)

    def group(self, name, recording, change=lambda folder, segments: None):
        """Three copies, a minute apart; the second has an id of the other kind, and other names for its tracks."""
        for number in range(3):
            copy = {key: value for key, value in recording.items() if key != 'folder'}
            native = f'20300101_00000{number}_{secrets.token_hex(2)}'
            copy.update(group=name, id=f'{name}-second' if number == 1 else native)
            folder = shutil.copytree(recording['folder'],
                                     self.site.directory / f'recordings/SD_DISK/{name}/{copy["id"]}')
            later = timedelta(minutes=number)
            text = re.sub(r'\d{8}T\d{6}', lambda time: f'{datetime.fromisoformat(time[0]) + later:%Y%m%dT%H%M%S}',
                          json.dumps(copy)).replace(recording['id'], copy['id'])
            copy = json.loads(re.sub(r'"([AV])1"', r'"\1x"', text) if number == 1 else text)
            change(folder, copy['segments'])
            (folder / 'segments.jsonl').write_text(''.join(json.dumps(line) + '\n' for line in copy.pop('segments')))
            (folder / 'recording.json').write_text(json.dumps(copy))
        return name


def put_header(folder, segments):
    path = folder / segments[1]['file']
    path.write_bytes(b'not content' + path.read_bytes())
    segments[1]['header'] = 11


def cut_sound(length, _, segments):
    """To as many segments."""
    segments[:] = [segment for segment in segments if segment['track'][0] == 'V' or segment['number'] < length]


class Recordings(ElementTest):
    def test_what_was_stored_comes_out(self):
        """Also after seeks, and a player hears one unbroken tone."""
        checks = []
        for codec, container, video, as_group in [('aac', 'matroska', False, True), ('mulaw', 'matroska', True, True),
                                                  ('opus', 'matroska', True, False), ('aac', 'mp4', False, False),
                                                  ('opus', 'mp4', True, True), ('aac', 'cmaf', True, True),
                                                  ('opus', 'cmaf', False, False)]:
            recording = self.stored(codec, container, video)
            if codec != 'mulaw':
                checks.append(('heard,applied', recording['id'], 'audio', *['video'] * video))
            if as_group:
                group = self.group(f'{codec}-{container}', recording, put_header)
                checks.append(('road,seeks' + ',linked_late' * video, group))
            if container == 'cmaf' and video:
                checks += [('sought_at_once', self.group(f'cut-{length}', recording, functools.partial(cut_sound, length)))
                           for length in (0, 1)]
        with concurrent.futures.ThreadPoolExecutor() as pool:
            for check, result in [(check, pool.submit(self.check, *check)) for check in checks]:
                with self.subTest(check=check):
                    result.result()

    def test_faults_end_a_track_or_are_told(self):
        recording = self.stored('aac', 'matroska')
        self.check('interrupted', recording['id'], 20)
        self.fault('GetSegment', error='Not now.')
        self.assertRegex(self.check('told', recording['id']), r'\[0, \["get segment error: .*Not now')
        self.fault('GetSegment')
        self.fault('GetSpanStorage', error='Gone.', name='com.dizo.Error.Gone')
        self.assertIn('Could not find recording: com.dizo.Error.Gone', self.check('told', recording['id']))
        self.fault('GetSpanStorage')

        # The service tells whole milliseconds, and so finds that this segment ends after its own end.
        listing = pathlib.Path(recording['folder'], 'segments.jsonl')
        lines, stop = listing.read_text(), recording['segments'][0]['stop']
        listing.write_text(lines.replace(stop, stop.replace('Z', '5Z'), 1))
        self.assertRegex(self.check('told', recording['id']), r'\[94, \["get segment error: .*after the last one')
        listing.write_text(lines)

        pathlib.Path(recording['folder'], recording['segments'][1]['file']).write_bytes(b'')
        packets, messages = json.loads(self.check('told', recording['id']).splitlines()[-1])
        self.assertTrue(packets and messages)

        pathlib.Path(recording['folder'], recording['segments'][0]['file']).unlink()
        self.check('sought_behind_loss', recording['id'])

    def test_local_files_play_without_the_services(self):
        recording = self.stored('opus', 'matroska')
        code, output = self.site.run(
            'gst-launch-1.0', 'rvsdemuxtestbin', 'recording-id=any', 'disk-id=any',
            f'audio-location={recording["folder"]}/{recording["segments"][0]["file"]}', '!', 'opusdec', '!', 'fakesink')
        self.assertEqual(code, 0, output)

    def test_bin_outside_a_pipeline_stays_its_makers(self):
        code, output = self.site.run('/usr/bin/python3', '-B', '-c', """if 1:
            import ctypes  # the bindings would sink the floating reference
            gst = ctypes.CDLL('libgstreamer-1.0.so.0')
            gst.gst_init(None, None)
            gst.gst_parse_launch.restype = ctypes.c_void_p
            element = ctypes.c_void_p(gst.gst_parse_launch(b'rvsdemuxtestbin recording-id=any disk-id=any', None))
            for state in 2, 1:  # READY, NULL
                print(gst.gst_element_set_state(element, state), gst.g_object_is_floating(element))""")
        self.assertEqual((code, output), (0, '1 1\n1 1\n'))


class Sound(ElementTest):
    def test_tone_goes_through_a_loopback(self):
        device = f'hw:1,1,{len(self.site.service("mix_desk", "subdevices"))}'  # the next source's
        with subprocess.Popen(self.site.entered(*CHECKS, 'capture', device, 16000), stdout=subprocess.PIPE,
                              text=True) as capture:
            self.assertEqual(capture.stdout.readline(), 'ready\n')
            code, output = self.site.run('gst-launch-1.0', 'audiotestsrc', 'freq=440', 'num-buffers=100', '!',
                                         'ivroaudiosink', 'source-id=tone', 'unregister=true', 'buffer-time=1000000')
            self.assertEqual(code, 0, output)
            self.assertEqual(json.loads(capture.stdout.readline()), [[True, False], 440])
        self.assertEqual(self.site.calls('Unregister'), [['{"Name": "tone"}']])

    def test_a_handler_does_not_hold_a_change_of_device_up(self):
        self.check('changed_device')

    def test_name_is_registered_again(self):
        """Where that failed, and when the routing service has restarted."""
        self.fault('Register', error='Not yet.')
        application = """if 1:
            from gstreamer_player import Gst
            sink = Gst.parse_launch('ivroaudiosink source-id=early')
            for sound in range(2):
                input()
                # The first registration may still be failing.
                print(any(sink.set_state(Gst.State.READY) == Gst.StateChangeReturn.SUCCESS for _ in range(2)), flush=True)
                sink.set_state(Gst.State.NULL)"""
        with subprocess.Popen(self.site.entered('env', '-C', '/run/source/tests', '/usr/bin/python3', '-B', '-c', application),
                              stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True) as early:
            eventually(lambda: self.site.calls('Register'))
            self.fault('Register')
            for _ in range(2):
                print(file=early.stdin, flush=True)
                self.assertEqual(early.stdout.readline(), 'True\n')
                eventually(lambda: 'early' in self.site.service('mix_desk', 'subdevices'))
                self.site.service('mix_desk', 'restart')

    def test_answer_counts_for_its_own_name_only(self):
        self.fault('Register', delay=0.5)
        code, output = self.site.run('/usr/bin/python3', '-B', '-c', """if 1:
            from gstreamer_player import Gst
            sink = Gst.parse_launch('ivroaudiosink source-id=former')
            sink.set_property('source-id', 'present')
            sink.set_state(Gst.State.READY)
            print(sink.children[0].get_property('device'))
            sink.set_state(Gst.State.NULL)""", folder='/run/source/tests')
        self.assertEqual((code, output), (0, f'loopback{self.site.service("mix_desk", "subdevices")["present"]}\n'))


if __name__ == '__main__':
    main()
