"""The volume controller as an installer and the device's services see it: the units, the bus, and the accessory."""

import json

from harness import Failed, SiteTest, eventually, main
from volume_controller import (COM, CONTROL, DEVEL, DEVICE_CONFIG, FIRMWARE_VERSION, MONITOR, Accessory, Signals,
                               accessory_ports, busctl, image, notified)

UNIT = 'io-port-accessory-mode'


class DetectTest(SiteTest):
    site_options = {'programs': ['dovedez-detect.service']}

    def call(self, *words):
        return busctl(self.site, 'call', *words)

    def get(self, *words):
        return busctl(self.site, 'get-property', *words)

    def set(self, *words):
        busctl(self.site, 'set-property', *words)

    def refused(self, message, do, *words):
        with self.assertRaises(Failed) as refusal:
            do(*words)
        self.assertEqual(str(refusal.exception), message)

    def setting(self, path):
        return json.loads(self.call(*DEVICE_CONFIG, 'Get', 'ssss', UNIT, '0', path, '')[1])['data']

    def wait_for_vazuzedod(self, other_than=None):
        """Until the detector has one that listens; returns its process id."""
        children = '/proc/{0}/task/{0}/children'.format(self.site.state('dovedez-detect.service')['pid'])

        def listening():
            child = self.site.run('cat', children)[1].strip()
            return child != other_than and 'socket:' in self.site.run('ls', '-l', f'/proc/{child}/fd')[1] and child
        return eventually(listening, 60)

    def wait_for_service(self, other_than=None):
        """Until a process other than this one has its six ports; returns its name on the bus."""
        def provider():
            names = [port['provider']['bus_name'] for port in accessory_ports(self.site).values()]
            return len(names) == 6 and other_than not in names and names[0]
        return eventually(provider, 60)


class Installer(DetectTest):
    def test_from_plugging_in_to_switching_off(self):
        accessory = Accessory(self.site)
        self.wait_for_vazuzedod()
        with Signals(self.site, 'PropertiesChanged', CONTROL[1]) as changes:
            accessory.plug()
            self.assertEqual(changes.next(60)[1], {'Detected': {'type': 'b', 'data': True}})

        self.call(*CONTROL, 'SetMode', 's', 'on')
        first = self.wait_for_service()
        self.assertEqual(bytes.fromhex(accessory.flash()), image.make(FIRMWARE_VERSION))
        eventually(lambda: sorted(notified(self.site)) == ['connected', 'detected', 'detected', 'enabled'])
        self.assertEqual(self.setting(''), {
            'connected': True, 'detected': False, 'enabled': True, 'lock_enabled': False,
            'lock_timeout': 30, 'prod_full_name': 'DIZO R2604 Volume Controller'})
        report = self.site.directory / 'run/dovedez/client-report.txt'
        eventually(lambda: report.exists() and f'app_info]\nversion={FIRMWARE_VERSION}\n' in report.read_text())

        self.call(*COM, 'SetLedCh', 'u', 2)
        self.set(*COM, 'LedMute', 'b', 'true')
        eventually(lambda: accessory.state()['leds'] == ['mute', 'ch2'])

        with Signals(self.site, 'SingleClickedButton') as clicks, Signals(self.site, 'IOStateChanged') as ports:
            accessory.click('mute')
            self.assertEqual(clicks.next(), ['mute'])
            self.assertEqual(ports.next(), [[[1005, 'closed', -1], [1005, 'open', -1]]])

            self.call(*CONTROL, 'SetLockEnabled', 'b', 'true')
            eventually(lambda: 'lock_enabled' in notified(self.site))
            self.get(*COM, 'LedCh')  # by now the client has seen the file too
            accessory.click('ch1')
            accessory.click('vol_up', 'vol_down')
            accessory.click('ch3')
            self.assertEqual(clicks.next(), ['ch3'])
            self.call(*CONTROL, 'SetLockEnabled', 'b', 'false')

        self.site.service('vodede', 'leave')
        self.site.service('vodede', 'come_back')
        eventually(lambda: [index for index, *_ in self.site.calls('CreatePort')] == 2 * [*range(1000, 1006)])

        accessory.unplug()
        accessory.plug()
        # Its bootloader answers the next poll, which an edge brings forward.
        self.site.run('sh', '-c', 'printf 1 > /sys/class/gpio/gpio17/value')
        self.wait_for_service(other_than=first)
        self.assertEqual(accessory.state()['erases'], 1)

        self.call(*CONTROL, 'SetMode', 's', 'off')
        self.assertEqual(self.site.state('dovedez.service')['state'], 'inactive')
        eventually(lambda: not self.setting('connected') and not self.setting('enabled'))


class Loopback(DetectTest):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        busctl(cls.site, 'set-property', *CONTROL, 'Loopback', 'b', 'true')

    def setUp(self):
        self.call(*CONTROL, 'SetMode', 's', 'on')
        self.wait_for_service()

    def test_clicks_and_leds_go_through_the_emulator(self):
        self.assertEqual([self.get(*CONTROL, name) for name in ('Mode', 'Detected')], ['on', True])
        with Signals(self.site, 'LedFieldSet') as fields, Signals(self.site, 'SingleClickedButton') as clicks:
            self.call(*COM, 'SetLedCh', 'u', 3)
            self.assertEqual(fields.next(), [32])
            self.assertEqual(self.call(*DEVEL, 'LedField'), [32])
            self.site.run('sleep', '0.3')  # a click right after the start is taken for a bounce
            self.assertEqual(self.call(*DEVEL, 'SingleClickButton', 's', 'vol_down'), ['vol_down'])
            self.assertEqual(clicks.next(), ['vol_down'])
        self.call(*CONTROL, 'SetMode', 's', 'off')
        self.assertEqual(accessory_ports(self.site), {})

    def test_calls_that_are_refused(self):
        for message, *call in [
            ('invalid integer, not one of 0, 1, 2, 3', *COM, 'SetLedCh', 'u', 4),
            ("Invalid arguments 's', expecting 'u'.", *COM, 'SetLedCh', 's', 1),
            ("Property 'LedCh' is of the type 'u'.", *COM[:2], 'org.freedesktop.DBus.Properties', 'Set', 'ssv', COM[2],
             'LedCh', 'b', 'true'),
            ('Invalid string', *DEVEL, 'SingleClickButton', 's', 'Mute'),
            ('Invalid string', *CONTROL, 'SetMode', 's', 'loopback'),
            ('An argument is too long.', *CONTROL, 'SetMode', 's', 5000 * 'x'),
            ('timeout not one of 5, 30, 120, 300, 600, 1800, 3600', *CONTROL, 'SetLockTimeout', 'u', 45),
            ('-1 not a valid volume controller port', *MONITOR, 'GetIOState', 'i', -1),
            ('port supports only modes: "in" and active_low: 0', *MONITOR, 'SetIOMode', 'iiis', 5, 0, 0, 'out'),
            ('not a supervised port', *MONITOR, 'SetSupervisedThresholds', 'ia(suu)', 1000, 1, 'low', 0, 9),
        ]:
            with self.subTest(call):
                self.refused(message, self.call, *call)
        self.refused("Property 'Detected' is not writable.", self.set, *CONTROL, 'Detected', 'b', 'false')
        self.assertEqual(self.call(*MONITOR, 'GetSupervisedLevel', 'i', 1002), [False, -1])

    def test_a_text_that_only_the_daemon_accepts_ends_nothing(self):
        text = 'string:\uffff'  # busctl can't send it
        for name, path, interface, member, *arguments in [
            (*MONITOR, 'SetIOMode', 'int32:1000', 'int32:0', 'int32:0', text),
            (*CONTROL, 'SetMode', text),
            (*CONTROL[:2], 'org.freedesktop.DBus.Properties', 'Set', 'string:', 'string:Mode', f'variant:{text}'),
        ]:
            with self.subTest(member):
                answer = self.site.run('dbus-send', '--system', '--print-reply', f'--dest={name}', path,
                                       f'{interface}.{member}', *arguments)[1]
                self.assertIn('Error.InvalidArgs', answer)

    def test_a_user_whom_the_rules_refuse_changes_nothing(self):
        self.site.run('sh', '-c', 'echo "root com.dizo.Zeva1.Com.SetLedMute" > /etc/zuzuveva2/rules')
        self.addCleanup(self.site.run, 'sh', '-c', 'echo "root *" > /etc/zuzuveva2/rules')
        for do, *words in [(self.call, *CONTROL, 'SetMode', 's', 'off'), (self.call, *COM, 'SetLedCh', 'u', 4),
                           (self.set, *CONTROL, 'LockEnabled', 'b', 'true'), (self.set, *COM, 'LedMute', 'b', 'true')]:
            with self.subTest(words), self.assertRaisesRegex(Failed, 'Access denied|not authorized'):
                do(*words)
        self.assertEqual([self.get(*CONTROL, 'Mode'), self.get(*CONTROL, 'LockEnabled'), self.get(*COM, 'LedMute')],
                         ['on', False, False])
        self.call(*COM, 'SetLedMute', 'b', 'false')


class Configuration(DetectTest):
    def test_the_configuration_service_sets_the_lock(self):
        for *call, answer in [
            (f'{UNIT}.v0', '0.1', 'enabled', '', (14, 'incorrect id for this service')),
            (UNIT, '0.1', 'enabled', '', (15, 'only version 0.1 supported')),
            (UNIT, '0', 'detected', '{"data": true}', (9, 'set not supported')),
            (UNIT, '0', 'lock_enabled', '{"data": null}', (5, 'invalid json')),
            (UNIT, '0', 'lock_timeout', '{"data": "30"}', (5, 'invalid json')),
            (UNIT, '0', 'lock_timeout', '{"data": 30.0}', (5, 'invalid number')),
            (UNIT, '0', 'lock_timeout', '{"data": 4294967326}', (0, 'bad timeout')),
            (UNIT, '0', 'lock_timeout', '{"more": 1, "data": 5}', None),
            (UNIT, '0', 'lock_enabled', '[true]', None),
        ]:
            with self.subTest(call):
                expected = [False, '{"code": %d, "message": "%s"}' % answer] if answer else [True, '']
                self.assertEqual(self.call(*DEVICE_CONFIG, 'Set', 'ssss', *call), expected)
        eventually(lambda: sorted(notified(self.site)) == ['lock_enabled', 'lock_timeout'])
        self.assertEqual(self.site.run('cat', '/etc/dovedez/user/conf.json')[1],
                         '{\n  "device_lock": {\n    "enabled": true,\n    "timeout_secs": 5\n  }\n}')

        self.site.run('rm', '/etc/dovedez/user/conf.json')
        self.refused('unable to read configuration', self.get, *CONTROL, 'LockEnabled')
        self.assertEqual(list(self.call(*CONTROL[:2], 'org.freedesktop.DBus.Properties', 'GetAll', 's', CONTROL[2])[0]),
                         ['Detected', 'Loopback', 'Mode', 'Supported'])

    def test_a_mode_that_cannot_be_stored_is_not_taken(self):
        self.site.run('sh', '-c', 'cd /etc/dovedez/system && rm conf.json && mkdir conf.json')
        self.refused('could not perform operation, unable to write configuration',
                     self.call, *CONTROL, 'SetMode', 's', 'on')
        self.assertEqual(self.get(*CONTROL, 'Mode'), 'off')

    def test_the_detector_outlives_vazuzedod(self):
        first = self.wait_for_vazuzedod()
        self.site.run('sh', '-c', f'kill {first}')
        self.wait_for_vazuzedod(other_than=first)
        self.assertEqual(self.get(*CONTROL, 'Mode'), 'off')


if __name__ == '__main__':
    main()
