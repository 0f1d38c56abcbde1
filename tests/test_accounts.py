"""Whom the accounts, groups, modes and bus policies of packaging/ admit, and whom they refuse.

In most tests every program of a site is user 0, which hides every fault of rights. That the programs have all the
rights which their work needs shows in test_whole_device.py.
"""

import os
import stat
import subprocess
import unittest

from harness import Failed, SiteTest, eventually, main
from volume_controller import CONTROL, DEVICE_CONFIG, Accessory, accessory_ports, busctl, notified

import sample


@unittest.skipUnless(os.geteuid() == 0, 'only root can give programs accounts of their own')
class Accounts(SiteTest):
    site_options = {'accounts': True}

    def test_the_edge_api_can_read_the_stores_database(self):
        self.assertEqual(stat.S_IMODE(self.site.settings_file.stat().st_mode), 0o640)
        sample.serve_center(self.site)
        eventually((self.site.directory / 'vereviz/trackvault/db.json').exists, 30)
        self.assertEqual(self.site.run('test', '-r', '/etc/vereviz/trackvault/db.json', user='zuzov-idiz')[0], 0)

    def test_only_root_switches_multicast_paging(self):
        def switch(on, user=None):
            return self.site.run('busctl', 'call', 'com.dizo.CastWarden', '/com/dizo/CastWarden',
                                 'com.dizo.DeviceConfig1', 'Set', 'ssss', '', '', 'enabled',
                                 f'{{"data": {on}}}', user=user)[1]
        self.assertIn('denied', switch('true', user='nobody'))
        self.assertIn('bs true', switch('true'))
        self.assertIn('bs true', switch('false'))

    def test_the_recorder_becomes_its_own_user(self):
        for options in [], ['-d', 'cloud'], ['-u', 'clip']:
            code, said = self.site.run('record', '0.2', *options)
            self.assertEqual((code, 'warning' in said, 'Ending recording' in said), (0, False, True), said)
        self.assertEqual([len(found['segments']) for found in self.site.service('recordings', 'stored')], [1, 1])

    def test_a_backup_reads_all_the_files_of_the_site(self):
        self.site.expect('zoa-edge-replicate', 'POST', '/services/stop', timeout=60)
        self.addCleanup(self.site.expect, 'zoa-edge-replicate', 'POST', '/services/start', timeout=60)
        archive = self.site.expect('zoa-edge-replicate', 'GET', '/backup/start').body
        self.assertIn(b'/etc/vereviz/trackvault/db.json', archive)

    def test_apis_admit_the_web_server_and_no_stranger(self):
        for socket in (self.site.directory / 'run').glob('*/httpproxy'):
            for user, admitted in ('web', True), ('nobody', False):
                with self.subTest(service=socket.parent.name, user=user):
                    code, _ = self.site.run('curl', '-s', '--unix-socket', f'/run/{socket.parent.name}/httpproxy',
                                            'http://localhost/', user=user)
                    self.assertEqual(code == 0, admitted)

    def test_the_volume_controller_is_updated_and_served(self):
        Accessory(self.site).plug()
        for call in [(*CONTROL, 'SetMode', 's', 'on'),
                     (*DEVICE_CONFIG, 'Get', 'ssss', '', '', '', '')]:
            with self.subTest(call), self.assertRaises(Failed):
                busctl(self.site, 'call', *call, user='nobody')
        self.assertEqual(busctl(self.site, 'get-property', *CONTROL, 'Mode', user='nobody'), 'off')
        busctl(self.site, 'call', *CONTROL, 'SetLockTimeout', 'u', 120)
        busctl(self.site, 'call', *CONTROL, 'SetMode', 's', 'on')
        eventually(lambda: len(accessory_ports(self.site)) == 6, 60)
        eventually(lambda: 'connected' in notified(self.site))
        eventually((self.site.directory / 'run/dovedez/client-report.txt').exists)

    def test_a_stranger_with_many_calls_keeps_root_out_of_nothing(self):
        """While a mode switch lets them all wait: its systemctl hangs."""
        self.site.run('sh', '-c', 'mv $0 $0.real; printf "#!/bin/sh\nwhile [ -e $0.real ]; do sleep 0.1; done" > $0; '
                      'chmod 755 $0', '/usr/bin/systemctl')
        self.addCleanup(busctl, self.site, 'call', *CONTROL, 'SetMode', 's', 'off')
        self.addCleanup(self.site.run, 'sh', '-c', 'mv $0.real $0', '/usr/bin/systemctl')
        self.site.run('busctl', '--timeout=1', 'call', *CONTROL, 'SetMode', 's', 'prod_test')
        crowd = subprocess.Popen(self.site.entered(
            'setpriv', '--reuid=nobody', '--regid=nogroup', '--clear-groups', '/usr/bin/python3', '-c', """if 1:
            import sys
            from gi.repository import Gio, GLib
            kind = Gio.DBusConnectionFlags
            buses = [Gio.DBusConnection.new_for_address_sync(
                'unix:path=/run/dbus/system_bus_socket', kind.AUTHENTICATION_CLIENT | kind.MESSAGE_BUS_CONNECTION)
                for _ in range(30)]
            for bus in buses:
                for _ in range(30):
                    bus.call(*sys.argv[1:3], 'org.freedesktop.DBus.Properties', 'GetAll',
                             GLib.Variant('(s)', sys.argv[3:]), None, 0, -1)
                bus.flush_sync()
            print('sent', flush=True)
            sys.stdin.read()""", *CONTROL), stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        with crowd:
            self.assertEqual(crowd.stdout.readline(), 'sent\n')
            self.assertIn('timed out', self.site.run('busctl', '--timeout=1', 'call', *CONTROL, 'SetLockEnabled', 'b',
                                                     'false')[1])

    def test_sound_is_tuned_by_its_group_and_no_stranger(self):
        call = ['busctl', 'call', 'com.dizo.tonectl', '/com/dizo/tonectl/Device/0/Input/0', 'com.dizo.tonectl.AEC']
        self.assertIn('Access denied', self.site.run(*call, 'Get', 's', '{}', user='nobody')[1])
        self.assertEqual(self.site.run(*call, 'Set', 's', '{"enabled": true}', user='tonectl'), (0, 's "{}"\n'))
        self.assertIn('true', (self.site.directory / 'vereviz/tonecore/conf/hwid/7A1_d0i0.json').read_text())
        told = (self.site.directory / 'run/tonecore_sim/told').read_text().splitlines()
        self.assertLessEqual({'notify_two_way d0i0 0', 'notify_gain d0o0c0 0', 'set_amp_gain d0 -3 0'}, set(told))


if __name__ == '__main__':
    main()
