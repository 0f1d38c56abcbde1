"""The site itself: what it does in the place of systemd, the bus, the broker and the web server."""

import concurrent.futures
import os
import pathlib
import signal
import subprocess
import sys
import tempfile
import unittest

from harness import Failed, Site, SiteTest, eventually, main

TINY = pathlib.Path(__file__).parent / 'tiny'
with_tiny = {'programs': ['tiny.socket', 'tiny.service'], 'units': [TINY], 'path': [TINY / 'tiny.py']}


class Supervisor(SiteTest):
    site_options = with_tiny

    def pid(self):
        """Of the process that answers a request."""
        return int(self.site.http('tiny', 'GET', '/').body.split()[0])

    def test_unit_is_obeyed(self):
        answer = self.site.http('tiny', 'GET', '/').body.decode()
        self.assertEqual(answer.split(' ', 1)[1], '/ /etc/vereviz/trackvault two words')

    def test_requests_wait_while_it_is_started_again(self):
        # After the last one, which is no failure, the socket wakes it.
        for end in [lambda: self.site.kill('tiny.service'), lambda: self.site.http('tiny', 'GET', '/exit/3'),
                    lambda: self.site.http('tiny', 'GET', '/exit/0')]:
            before = self.pid()
            try:
                end()
            except ConnectionError:
                pass
            self.assertNotEqual(self.pid(), before)

    def test_hanging_service_is_killed(self):
        before = self.pid()
        self.site.http('tiny', 'GET', '/hang')
        eventually(lambda: self.site.state('tiny.service')['pid'] not in (None, before))
        self.assertIn('no sign of life', self.site.log('site'))

    def test_stopped_service_stays_down_with_its_socket(self):
        self.pid()
        self.site.kill('tiny.service', signal.SIGSTOP)  # so that a client still knocks when it has ended
        with self.site.connect('tiny/httpproxy'), concurrent.futures.ThreadPoolExecutor() as beside:
            beside.submit(self.site.stop_unit, 'tiny.socket')
            eventually(lambda: self.site.state('tiny.service')['state'] == 'deactivating')
            self.site.kill('tiny.service')
        self.assertEqual(self.site.state('tiny.service')['state'], 'inactive')
        with self.assertRaises(OSError):
            self.site.http('tiny', 'GET', '/')
        self.site.start_unit('tiny.socket')
        self.assertGreater(self.pid(), 0)

    def test_web_server_passes_paths_as_they_are(self):
        reply = self.site.http('web', 'GET', '/quirn/tiny/a%2Fb//c/?d=%20')
        self.assertEqual((reply.status, reply.body.split()[1]), (200, b'/a%2Fb//c/?d=%20'))

    def test_web_server_refuses_what_another_sites_page_sends(self):
        for origin, status in [('http://shop:8080', 200), ('https://shop:8080', 200), ('http://shop', 403),
                               ('http://shop:8080.example', 403), ('null', 403)]:
            reply = self.site.http('web', 'GET', '/quirn/tiny/', None, {'Host': 'shop:8080', 'Origin': origin})
            self.assertEqual(reply.status, status, origin)


class Device(SiteTest):
    site_options = {'programs': [], 'units': [TINY]}

    def call(self, name, method, *arguments, interface=None):
        """Through the bus, as a program of the site does it: its output, or the error."""
        code, output = self.site.run('dbus-send', '--system', '--print-reply=literal', f'--dest={name}',
                                     '/' + name.replace('.', '/'), f'{interface or name}.{method}', *arguments)
        return output.strip() if code == 0 else f'failed: {output.strip()}'

    def test_sound_sources(self):
        def desk(method, argument):
            return self.call('com.dizo.MixDesk', method, f'string:{argument}', interface='com.dizo.MixDesk.Application')
        devices = [desk('Register', f'{{"Name": "{name}"}}') for name in ('a', 'b', 'a')]
        self.assertEqual(devices, [f'{{"SinkAlsaDevice": "loopback{number}"}}' for number in (0, 1, 0)])
        self.assertIn('loopback1', self.site.run('cat', '/etc/asound.conf')[1])
        self.assertEqual(desk('Unregister', '{"Name": "b"}'), '{"status": "ok"}')
        self.assertIn('"error"', desk('Unregister', '{"Name": "b"}'))
        self.assertIn('failed', desk('Register', 'nonsense'))

    def test_fault_ends_after_its_times(self):
        self.site.fault('ReadWriteFailure', error='Broken.', delay=0.1, times=1)
        report = ('com.dizo.Storage', 'ReadWriteFailure', 'string:SD_DISK')
        self.assertIn('Broken.', self.call(*report))
        self.assertEqual(self.call(*report), '')
        self.assertEqual(self.site.calls('ReadWriteFailure'), [['SD_DISK']] * 2)

    def test_memory_card(self):
        def set_up():
            arguments = ['string:SD_DISK', 'string:me', 'string:me', 'boolean:false']
            return self.call('com.dizo.Storage', 'SetupStorage', *arguments)
        self.assertIn('Storage not found.', set_up())
        self.site.ask('insert_card', megabytes=1)
        area = set_up()
        self.assertEqual(area, '/var/spool/storage/SD_DISK/areas/me')
        self.assertEqual(self.site.run('sh', '-c', f'echo kept > {area}/song')[0], 0)
        self.assertIn('No space left', self.site.run('sh', '-c', f'cat /dev/zero > {area}/filler')[1])
        self.site.ask('pull_card')
        self.assertNotEqual(self.site.run('cat', f'{area}/song')[0], 0)
        self.site.ask('insert_card')
        self.assertEqual(self.site.run('cat', f'{set_up()}/song'), (0, 'kept\n'))
        events = self.site.run('bash', '-c', 'head -n 8 < <(vazuzedod -r EventName=StorageStatus DiskID=SD_DISK)')[1]
        self.assertEqual([line for line in events.splitlines() if not line.startswith('Timestamp: ')], [
            '---- Event ------------------------', "[EventName = 'StorageStatus']", "[DiskID = 'SD_DISK']",
            "[DiskAvailable = 'Yes']", "[DiskRemoved = 'No']", "[DiskStatus = 'OK']", '-' * 35])

    def test_units_over_the_bus(self):
        def warden(method):
            return self.call('com.dizo.UnitWarden', method, 'string:tiny@one.service')

        def active_state():
            return self.call('org.freedesktop.systemd1', 'ListUnitsByNames', 'array:string:tiny@one.service',
                             interface='org.freedesktop.systemd1.Manager').split()[6]
        self.assertEqual(warden('StartService'), '')
        eventually(lambda: 'I am one' in self.site.log('tiny@one.service'))
        self.assertEqual(active_state(), 'active')
        warden('StopService')
        warden('StartService')
        eventually(lambda: self.site.log('tiny@one.service').split() == 'I am one bye I am one'.split())
        warden('StopService')
        eventually(lambda: active_state() == 'inactive')
        self.assertIn('failed', self.call('com.dizo.UnitWarden', 'StartService', 'string:nobody.service'))

    def test_units_start_in_their_order(self):
        self.site.start_unit('second.service')
        self.assertEqual(self.site.run('cat', '/run/order')[1].split(), ['0077', 'before', 'second'])
        self.assertEqual([self.site.state(f'{name}.service')['state'] for name in ('first', 'second')],
                         ['active', 'inactive'])

    def test_bus_and_broker_come_back(self):
        with self.site.subscribe('a/#') as messages:
            self.site.publish('a/kept', {'n': 1}, retain=True)
            self.assertEqual(messages.next(), ('a/kept', {'n': 1}))
            self.site.restart_broker()
            self.assertEqual(messages.next(), ('a/kept', {'n': 1}))  # to the subscription that came again
            self.site.restart_broker(keep_store=False)
            with self.site.subscribe('a/#') as anew:
                self.site.publish('a/new', 'text')
                self.assertEqual(anew.next(), ('a/new', 'text'))
        self.site.kill('dbus.service')
        eventually(lambda: 'Manager' in self.call('com.dizo.MixDesk', 'GetDeviceInfo', 'string:{}'))


class Ends(unittest.TestCase):
    def test_nothing_is_left_when_the_owner_is_killed(self):
        folder = self.enterContext(tempfile.TemporaryDirectory())
        script = f'''if 1:
            import os, sys
            sys.path.insert(0, {str(pathlib.Path(__file__).parent)!r})
            from harness import Site
            site = Site({folder!r}, programs=[])
            site.start()
            print(site._machine.pid, flush=True)
            os.kill(os.getpid(), {signal.SIGKILL})'''
        machine = int(subprocess.run([sys.executable, '-c', script], stdout=subprocess.PIPE, check=False).stdout)
        eventually(lambda: not os.path.exists(f'/proc/{machine}'))

    def test_one_site_in_a_directory(self):
        with Site(programs=[]) as site:
            with self.assertRaisesRegex(Failed, 'running already'):
                Site(site.directory).start()

    def test_failing_service_holds_nobody_up(self):
        with Site(programs=['broken.service'], units=[TINY]) as site:
            eventually(lambda: site.state('broken.service')['starts'] > 2)

    def test_failed_start_says_why(self):
        with self.assertRaisesRegex(Failed, 'Unit nobody.service not found'):
            Site(programs=['nobody.service']).__enter__()


if __name__ == '__main__':
    main()
