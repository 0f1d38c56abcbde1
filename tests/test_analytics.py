"""From a sound in PipeWire's microphone to the analytics host's events, and from the two bridges to the plug-ins."""

import json
import subprocess

from harness import SiteTest, eventually, main

PATIENCE = 30
SETTINGS = 'com.dizo.SoundSense.Settings.Level'
CLASSES = ['Tone500', 'Tone1000', 'Tone2000', 'Tone4000']


class Analytics(SiteTest):
    site_options = {'programs': ['analytics-host.service', 'soundhost.service']}

    def lines(self):
        """What the host has said, in whole lines."""
        text = (self.site.directory / 'run/analytics/events').read_text()
        return [json.loads(line) for line in text.split('\n')[:-1]]

    def parameter(self, plugin, key):
        return next((line['params'][key] for line in reversed(self.lines())
                     if line['plugin'] == plugin and key in line.get('params', {})), None)

    def await_parameter(self, plugin, key, value):
        eventually(lambda: self.parameter(plugin, key) == value, PATIENCE)

    def set_alarm_level(self, level):
        self.site.run('sh', '-c', f'echo 0 {level} > /run/soundhost/alarm-level')

    def play(self, *synth):
        """The data of each event while that sounds."""
        subprocess.run(['sox', '-n', '-r', '48000', self.site.directory / 'run/sound.wav', 'synth', *synth], check=True)
        code, output = self.site.run('play-into-microphone', '/run/sound.wav')
        self.assertEqual(code, 0, output)
        events = {}
        for line in (json.loads(line) for line in output.splitlines() if line.startswith('{"time"')):
            events.setdefault(line.get('event'), []).append(line.get('data'))
        return events

    def hear_tone(self, seconds, decibels):
        eventually(lambda: any(line.get('event') in CLASSES for line in self.lines()), PATIENCE)
        return self.play(str(seconds), 'sine', '1000', 'gain', str(decibels))

    def act(self, *words):
        code, output = self.site.run('action-engine', *words)
        self.assertEqual(code, 0, output)
        return [int(line.split()[1]) for line in output.splitlines() if line.startswith('status')]

    @staticmethod
    def raised(events, name, key='Detected'):
        return any(data[key] for data in events.get(name, []))

    def test_a_tone_comes_out_as_events(self):
        self.set_alarm_level(70)
        self.await_parameter('Level', 'AlarmLevel', -27)
        self.await_parameter('Level', 'Channel', 1)
        events = self.hear_tone(4, -24)
        self.assertIn({'SourceChannel': 1, 'triggered': True, 'Report': True}, events['Alarm'])
        self.assertAlmostEqual(max(data['SPL'] or 0 for data in events['SPL']), 120 - 24, delta=1.5)
        self.assertEqual([name for name in CLASSES if self.raised(events, name)], ['Tone1000'])
        self.assertFalse(self.raised(self.hear_tone(0.5, -30), 'Alarm', 'triggered'))

    def test_the_detector_as_it_is_delivered_holds_no_other_plug_in_up(self):
        """The site's host has its twin with the tone model; this one has none, or one that needs the device."""
        self.site.run('sox', '-n', '-r', '48000', '/run/tone.wav', 'synth', '1', 'sine', '1000', 'gain', '-10')
        code, output = self.site.run('analytics-host', '/run/source/platform/analytics_host/site.json',
                                     '--file', '/run/tone.wav', '--fast')
        self.assertEqual((code, '"event": "SPL"' in output), (0, True), output)
        self.assertRegex(output, 'libearnet was built without a model|Not a model that this stand-in can compute|'
                                 '"plugin": "Classification"')

    def test_the_alarm_level_outlives_every_restart(self):
        self.set_alarm_level(50)
        self.await_parameter('Level', 'AlarmLevel', -45)

        self.site.service('level_hub', 'leave')
        self.site.service('sound_sense', 'restart')
        self.await_parameter('Level', 'AlarmLevel', -2 ** 31)
        self.set_alarm_level(60)
        self.site.service('level_hub', 'come_back')
        self.await_parameter('Level', 'AlarmLevel', -36)

        calls = len(self.site.calls('Set'))
        self.site.service('sound_sense', 'restart')
        eventually(lambda: [SETTINGS, 'AlarmLevel', -36] in self.site.calls('Set')[calls:], PATIENCE)

        said = len(self.lines())
        self.site.kill('pipewire.service')
        eventually(lambda: any(line['time'] < 0.1 and 'event' in line for line in self.lines()[said:]), PATIENCE)
        self.assertTrue(self.raised(self.hear_tone(2, -33), 'Alarm', 'triggered'))

    def test_the_own_speaker_is_no_event(self):
        self.addCleanup(self.await_parameter, 'Classification', 'IndicateInternalSpeakerActive', False)
        self.addCleanup(self.act, 'internalSpeakerActive', 'stop', 'wait')
        self.assertEqual(self.act('internalSpeakerActive', 'start', 'wait'), [1, 2])
        self.await_parameter('Classification', 'IndicateInternalSpeakerActive', True)
        self.await_parameter('AdaptiveAudioDetection', 'SpeakerActive', True)
        events = self.hear_tone(2, -1)
        self.assertTrue(self.raised(events, 'Alarm', 'triggered'))
        self.assertEqual([name for name in [*CLASSES, 'Detected'] if self.raised(events, name)], [])

    def test_a_stop_after_an_abort_lets_the_inputs_hear_again(self):
        calls = len(self.site.calls('IndicateInternalSpeakerActive'))
        self.assertEqual(self.act('internalSpeakerActive', *'start wait abort stop 1'.split()), [1, 2, 4])
        eventually(lambda: self.site.calls('IndicateInternalSpeakerActive')[calls:] == [[True], [False]], PATIENCE)

    def test_an_action_reports_each_call_unless_it_was_cancelled(self):
        self.assertEqual(self.act('transientAudioDisturbance', *'validate start wait stop wait'.split()), [1, 0, 2, 2])
        self.await_parameter('AdaptiveAudioDetection', 'IgnoreSound', 2)
        self.assertNotEqual(self.site.run('action-engine', 'InternalSpeakerActive')[0], 0)

        self.site.fault('IndicateContinuousAudioDisturbance', error='Broken.', delay=0.1)
        self.addCleanup(self.site.fault, 'IndicateContinuousAudioDisturbance')
        for steps, statuses in [('start wait', [2]), ('start abort 0.3', [4]), ('start start destroy 0.3', [5]),
                                ('start stop start free 0.3', [])]:
            with self.subTest(steps):
                self.assertEqual(self.act('continuousAudioDisturbance', *steps.split()), [1, *statuses])


if __name__ == '__main__':
    main()
