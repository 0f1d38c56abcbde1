"""tonectl on the site's bus, with the real PipeWire and the stand-in for the sound chip."""

import json
import signal
import time

from harness import SiteTest, eventually, main

UNIT = 'tonectl.service'
BASE, DEVICE, OUTPUT, CHANNEL, INPUT = '', '/Device/0', '/Device/0/Output/1', '/Device/0/Output/1/Channel/0', \
    '/Device/0/Input/0'
HUB_INPUT = '/com/dizo/LevelHub/Device/0/Input/0'
HUB_CHANNEL = '/com/dizo/LevelHub/Device/0/Output/1/ConnectionType/internal/SignalingType/unbalanced/Channel/1'
LEGACY = 'com.dizo.Configuration.Legacy'
POWER = '/com/dizo/PowerControl/Status', 'com.dizo.PowerControl.Status'
PEAK = {'type': 'peaking', 'freq': 1000, 'gain': 6.0, 'q': 1.0}
ON, OFF = {'enabled': True}, {'enabled': False}


class SoundTuning(SiteTest):
    site_options = {'programs': [UNIT]}

    def setUp(self):
        self.call(BASE, '', 'Set')
        self.told()

    def call(self, port, interface, method, request='{}'):
        """The answer, or the error's message."""
        code, output = self.site.run('busctl', '--json=short', 'call', '--', 'com.dizo.tonectl',
                                     f'/com/dizo/tonectl{port}', f'com.dizo.tonectl.{interface}'.rstrip('.'), method,
                                     's', request if isinstance(request, str) else json.dumps(request))
        return json.loads(json.loads(output)['data'][0]) if code == 0 else output.strip().removeprefix('Call failed: ')

    def told(self):
        """The chip's lines since the last look."""
        file = self.site.directory / 'run/tonecore_sim/told'
        lines = file.read_text().splitlines()
        file.write_text('')
        return lines

    def hears(self, line):
        eventually(lambda: line in (self.site.directory / 'run/tonecore_sim/told').read_text().splitlines())

    def cancels_echo(self):
        return "value:'true'" in self.site.run('pw-metadata', '-n', 'aec')[1]

    def restart(self):
        self.site.stop_unit(UNIT)
        self.told()
        self.site.start_unit(UNIT)

    def test_every_stored_setting_is_set_inherited_kept_and_reset(self):
        bands, no_bands = {'bands': [PEAK], **ON}, {'bands': [], **ON}
        cases = [  # the interface, a value, what the chip hears of it, the default
            ('CustomParameters.VerevizProcessing', ON, 'set_dp d0o1 1', OFF),
            ('CustomParameters.NoiseCancelling', ON, 'set_nc d0o1 1', OFF),
            ('CustomParameters.WindNoiseCancelling', ON, 'set_wnc d0o1 1', OFF),
            ('CustomParameters.OutputLoopbackMode', ON, 'set_loopback_mode d0o1 1', OFF),
            ('CustomParameters.InputLoopbackMode', ON, 'set_mic_loopback_mode d0o1 1', OFF),
            ('CustomParameters.LoudnessReference', {'gain': -5}, 'set_loudness_ref d0o1 -5', {'gain': 0}),
            ('CustomParameters.AmplifierGain', {'gain': -5}, 'set_amp_gain d0o1 -8 0', {'gain': 0}),
            ('NoiseReference', {'gain': 1.5}, 'set_noise_ref d0o1 1.5', {'gain': 0}),
            ('CompensationEQ', bands, 'eq_write_band d0o1 0 0 0 1.04395308', no_bands),
            ('EQ', bands, 'eq_write_band d0o1 1 0 0 1.04395308', no_bands),
            ('SoundProfile', {'name': 'flat'}, 'set_enhancement d0o1 none', {'name': 'flat'}),
            ('MixerMode', {'1': 0, '0': 0}, 'set_mixer_mode d0o1 1:-6.02 0:-6.02', {}),
            ('SupportedFrequencyRange', {'high': 8000}, 'set_supp_freq_range d0o1 -1 8000', {}),
            ('VerevizEQ', {**ON, 'legacy': True}, 'eq_write_band d0o1 4 1 2 1 0', {**OFF, 'legacy': False}),
        ]
        for interface, value, line, _ in cases:
            self.assertEqual(self.call(OUTPUT, interface, 'Set', value), {}, interface)
            self.assertIn(line, '\n'.join(self.told()))
        self.restart()
        at_the_start = '\n'.join(self.told())
        for interface, value, line, default in cases:
            with self.subTest(interface):
                self.assertIn(line, at_the_start)
                self.assertEqual(self.call(CHANNEL, interface, 'Get'), value)
                self.assertEqual(self.call(OUTPUT, interface, 'Set', '[]'), {})
                self.assertIn(line.split(' d0o1')[0] + ' d0o1', '\n'.join(self.told()))
                self.assertEqual(self.call(CHANNEL, interface, 'Get'), default)
        self.assertEqual(list((self.site.directory / 'vereviz/tonecore/conf/hwid').glob('*_d0o*')), [])

    def test_the_devices_value_replaces_those_of_its_channels(self):
        for port, gain in (CHANNEL, -1), (DEVICE, -2):
            self.assertEqual(self.call(port, 'NoiseReference', 'Set', {'gain': gain}), {})
        self.assertEqual(self.call(CHANNEL, 'NoiseReference', 'Get'), {'gain': -2})
        self.assertEqual(self.told(), ['set_noise_ref d0o1c0 -1', 'set_noise_ref d0 -2'])

    def test_what_is_not_stored(self):
        self.assertEqual(self.call(OUTPUT, 'ToneGenerator', 'Set', {'freq': 440, 'gain': -20, **ON}), {})
        self.assertEqual(self.call(OUTPUT, 'Levels', 'Get'), {'flat': [-20, -20], 'headroom': [20, 20]})
        self.assertEqual(self.call(CHANNEL, 'Levels', 'Get', {'type': 'flat', 'processed': False}), {'flat': [-120]})
        for interface, request in ('ToneGenerator', {}), ('BypassMode', ON), ('BypassMode', {}), ('PrintDebug', {}):
            self.assertEqual(self.call(OUTPUT, interface, 'Set', request), {})
        self.assertEqual(self.told(), [
            'set_tone_generator d0o1 1 0 440 -20', 'get_levels d0o1 0 1', 'get_levels d0o1 3 1',
            'get_levels d0o1c0 0 0', 'set_tone_generator d0o1 0 1 20 -60', 'set_bypass_mode d0o1 1 0',
            'set_bypass_mode d0o1 0 0', 'print_debug d0o1'])

    def test_capabilities(self):
        kinds = 'peaking low_shelf high_shelf low_pass high_pass band_pass notch all_pass'.split()
        hertz = {'min': 20, 'max': 20000}
        for port, interface, expected in [
            (BASE, '', {'devices': 1}),
            (INPUT, 'AEC', {'duplex': ['full']}),
            (OUTPUT, 'Levels', {'type': ['flat', 'headroom']}),
            (OUTPUT, 'ToneGenerator', {'mute': True, 'freq': hertz, 'gain': {'min': -60, 'max': 0}}),
            (OUTPUT, 'CustomParameters.AmplifierGain', {'gain': {'min': -40, 'max': 12}}),
            (OUTPUT, 'MixerMode', {'channels': [0, 1], 'gain': {'min': -60, 'max': 0}}),
            (OUTPUT, 'SupportedFrequencyRange', {'low': hertz, 'high': hertz}),
            (OUTPUT, 'BypassMode', {'mode': ['all']}),
            (OUTPUT, 'EQ', {'bands': 8, 'freq': hertz, 'gain': {'min': -48, 'max': 48}, 'q': {'min': 0.127, 'max': 90},
                            'type': kinds}),
        ]:
            self.assertEqual(self.call(port, interface, 'Capabilities'), expected)
        for port, counts, apis in [(DEVICE, {'outputs': 2, 'inputs': 1}, 18), (INPUT, {'channels': 2}, 19),
                                   (CHANNEL, {}, 18)]:
            answer = self.call(port, '', 'Capabilities')
            self.assertEqual((len(answer.pop('apis')), answer), (apis, counts))

    def test_custom_profile_with_any_name(self):
        profile = {'name': 'tal\ufffek', 'enhancement': 'none', 'eq': {'bands': [PEAK]}}
        self.assertEqual(self.call(DEVICE, 'SoundProfile', 'Add', profile), {})
        self.assertEqual(self.call(DEVICE, 'SoundProfile', 'Add', profile), 'Already exists')
        self.assertEqual(self.call(DEVICE, 'SoundProfile', 'Capabilities')['profiles'][1], {**profile, 'custom': True})
        self.assertEqual(self.call(DEVICE, 'SoundProfile', 'Remove', {'name': 'flat'}), 'Not supported')
        self.assertEqual(self.call(DEVICE, 'SoundProfile', 'Remove', {'name': profile['name']}), {})

    def test_malformed_requests_reach_no_backend(self):
        for interface, method, request in [
            ('EQ', 'Set', '7'), ('EQ', 'Set', '{'), ('EQ', 'Set', '[' * 5000), ('EQ', 'Get', {'x': 1}),
            ('EQ', 'Set', {'bands': {}}), ('EQ', 'Set', {'bands': [{**PEAK, 'x': 1}]}), ('EQ', 'Set', {'x': 1}),
            ('EQ', 'Set', {'bands': [{**PEAK, 'freq': 4294968296}]}),
            ('EQ', 'Set', {'bands': [{'type': 'peaking', 'freq': 1000, 'gain': 3}]}),
            ('AEC', 'Set', {**ON, 'duplex': 'full-duplex'}), ('MixerMode', 'Set', {'0x': 0}),
            ('MixerMode', 'Set', {'4294967296': 0}), ('SupportedFrequencyRange', 'Set', {'low': 4294968296}),
            ('ToneGenerator', 'Set', {'freq': 4294968296, 'gain': 0, **ON}), ('Levels', 'Get', {'type': 'Flat'}),
            ('SoundProfile', 'Add', {'name': '../conf/x', 'enhancement': 'none'}), ('SoundProfile', 'Remove', {}),
            ('SoundProfile', 'Add', {'name': 'x', 'enhancement': 'none', 'eq': {'bands': [], 'x': 1}}),
            ('PrintDebug', 'Set', ON), ('', 'Set', ON),
        ]:
            self.assertEqual(self.call(INPUT, interface, method, request), 'Invalid argument', request)
        self.assertEqual(self.told(), [])

    def test_echo_cancelling_needs_pipewire(self):
        self.site.stop_unit('pipewire.service')
        began = time.monotonic()
        self.assertEqual(self.call(INPUT, 'AEC', 'Set', ON), 'Internal error')
        self.assertLess(time.monotonic() - began, 20)
        self.assertEqual(self.call(INPUT, 'AEC', 'Get'), OFF)
        self.site.start_unit('pipewire.service')
        self.assertEqual(self.call(INPUT, 'AEC', 'Set', {**ON, 'duplex': 'half'}), 'Not supported')
        self.assertEqual(self.call(INPUT, 'AEC', 'Set', {**ON, 'duplex': 'full'}), {})
        self.assertEqual(self.call(INPUT, 'AEC', 'Get'), {**ON, 'duplex': 'full'})
        self.assertTrue(self.cancels_echo())
        self.assertEqual(self.call(INPUT, 'AEC', 'Set'), {})
        self.assertFalse(self.cancels_echo())

    def test_follows_level_hub_and_nobody_else(self):
        code, output = self.site.run(
            'busctl', 'emit', '--destination=com.dizo.tonectl', HUB_INPUT, 'org.freedesktop.DBus.Properties',
            'PropertiesChanged', 'sa{sv}as', LEGACY, '1', 'EchoCancellingEnabled', 'ay', '3', *map(str, b'yes'), '0')
        self.assertEqual(code, 0, output)
        for path, interface, name, value, line in [
            (HUB_CHANNEL, 'com.dizo.AudioChannel', 'Gain', -12, 'notify_gain d0o1c1 -12'),
            (HUB_CHANNEL, 'com.dizo.AudioChannel', 'Mute', True, 'notify_mute d0o1c1 1'),
            (HUB_INPUT, 'com.dizo.AudioInputConnection', 'ConnectionTypeSelected', 'line',
             'notify_connection_type d0i0 5'),
        ]:
            self.site.service('level_hub', 'set_property', path, interface, name, value)
            self.hears(line)
        self.assertFalse(self.cancels_echo())
        for text, enabled in ('yes\0', True), ('no', False):
            self.site.service('level_hub', 'set_property', HUB_INPUT, LEGACY, 'EchoCancellingEnabled', text)
            self.hears(f'notify_two_way d0i0 {enabled:d}')
            self.assertEqual((self.call(INPUT, 'AEC', 'Get'), self.cancels_echo()), ({'enabled': enabled}, enabled))
        self.restart()
        self.assertLessEqual({'notify_gain d0o1c1 -12', 'notify_mute d0o1c1 1', 'notify_connection_type d0i0 5'},
                             set(self.told()))

    def test_stays_muted_without_a_valid_poe_class_and_starts_without_its_neighbours(self):
        def amplifier_after_restart():
            self.restart()
            return [line for line in self.told() if line.startswith('set_amp_gain')][-1]

        for field, line in (0x15, 'set_amp_gain d0 0 1'), (0x26, 'set_amp_gain d0 0 0'), (0x14, 'set_amp_gain d0 -3 0'):
            self.site.service('power_control', 'set_property', *POWER, 'PsePoeClass', field)
            self.assertEqual(amplifier_after_restart(), line)
        self.addCleanup(self.restart)
        for neighbour in 'power_control', 'level_hub':
            self.site.service(neighbour, 'leave')
            self.addCleanup(self.site.service, neighbour, 'come_back')
        self.assertEqual(amplifier_after_restart(), 'set_amp_gain d0 0 1')
        eventually(lambda: "Shutting down tonectl (status: 'success', code: '0')" in self.site.log('syslog.service'))
        self.assertEqual(self.site.log(UNIT), '')

    def test_that_it_lost_the_bus_outlasts_the_sigterm_that_follows(self):
        starts = self.site.state('dbus.service')['starts']
        self.site.kill(UNIT, signal.SIGSTOP)
        self.site.kill('dbus.service')
        eventually(lambda: self.site.state('dbus.service')['starts'] > starts)
        self.site.kill(UNIT, signal.SIGTERM)
        self.site.kill(UNIT, signal.SIGCONT)
        eventually(lambda: f'{UNIT}: ended with 1' in self.site.log('site'))
        eventually(lambda: self.site.state(UNIT)['state'] == 'active')


if __name__ == '__main__':
    main()
