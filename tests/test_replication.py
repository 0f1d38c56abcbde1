"""Export and import with the real services, through the web server."""

import concurrent.futures
import contextlib
import io
import tarfile
import unittest

from harness import Failed, eventually, main
from replication import ACCOUNTS, BOOT_REVERT, FORM, PREFIX, SOCKET, UNIT, Device, form, unfinished, unpacked

import sample
from center import Center

OLD, NEW = 1111, 2222  # the levels of two sites' music


def with_entry(archive, name):
    changed = io.BytesIO(archive)
    with tarfile.open(fileobj=changed, mode='a', format=tarfile.USTAR_FORMAT) as tar:
        tar.addfile(tarfile.TarInfo(name))
    return changed.getvalue()


def move_to_card(device):
    def moved():
        try:
            sample.execute(device, 'migrateToExternal', 'device/storageLocation', None)
            return True
        except Failed:
            return False
    device.ask('insert_card')
    eventually(moved, 30)


class Replication(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        with Device() as origin:
            origin.play_all_day(NEW)
            move_to_card(origin)
            sample.serve_center(origin)
            with Center(origin) as center:
                center.states()
                cls.archive = origin.export()
                center.states()  # it is answered again

    def device(self, **options):
        device = self.enterContext(Device(**options))
        self.addCleanup(lambda: self._outcome.success or print(device.log(UNIT)[-6000:], device.log('site')[-2000:]))
        return device

    def test_an_export_has_the_audio_and_no_site_settings(self):
        names = unpacked(self.archive)
        self.assertTrue(any(name.startswith('/var/spool/storage/SD_DISK/areas/trackvault/tracks/') for name in names))
        self.assertNotIn('/etc/vereviz/zuzov-idiz/settings.json', names)

    def test_a_device_without_a_site_plays_the_import_and_forgets_it(self):
        device = self.device(settings=None)
        before = device.files_at_rest()
        device.ask('insert_card')
        self.assertEqual(device.upload(form(self.archive)).status, 200)
        self.assertEqual(device.status('exportImport')['currentState'],
                         {'type': 'importSuccess', 'importApplication': 'noSite'})
        device.wait_for_music(NEW)

        # On trial, nothing else begins, and a second import changes nothing.
        for method, path in ('POST', '/services/stop'), ('GET', '/nothing'), ('POST', '/import/dezuConfiguration'):
            reply = device.request(method, path, form(b''), FORM)
            self.assertEqual((reply.status, reply.json()['error']['code']), (409, 2108))
        self.assertEqual(device.status('exportImport')['currentState']['importApplication'], 'noSite')

        self.assertEqual(device.request('POST', '/import/revert').status, 202)
        self.assertEqual(device.settled(), ('idle', 'noResult'))
        self.assertEqual(device.files(), before)
        eventually(lambda: device.calls('RemoveOwnership'))
        self.assertEqual(device.service('mix_desk', 'subdevices'), {})

    def test_a_power_cut_takes_back_what_was_not_committed(self):
        with Device(accounts=ACCOUNTS) as device:
            device.play_all_day(OLD)
            device.ask('insert_card')
            self.assertEqual(device.upload(form(self.archive)).status, 200)
            device.wait_for_music(NEW)
            device.add_track(NEW + 1)

            device.restart()
            device.wait_for_music(OLD)
            device.add_track(OLD + 1)

            device.ask('insert_card')
            self.assertEqual(device.upload(form(self.archive)).status, 200)
            self.assertEqual(device.request('POST', '/import/commit').status, 200)
            self.assertEqual([name for name in device.files() if 'stash' in name or 'replicate' in name], [])
            device.restart()
            device.ask('insert_card')
            device.wait_for_music(NEW)

    def test_the_boot_waits_for_the_card_that_has_the_old_audio(self):
        device = self.device()
        device.play_all_day(OLD)
        move_to_card(device)
        self.assertEqual(device.upload(form(self.archive)).status, 200)
        device.run('rm', '/run/zoa-edge-replicate/on_trial')  # as a boot does
        device.crash()
        self.assertEqual(device.request('POST', '/services/stop').status, 200)
        device.ask('pull_card')
        self.assertEqual(device.request('POST', '/import/revert').status, 409)
        device.stop_unit(BOOT_REVERT)
        with concurrent.futures.ThreadPoolExecutor() as beside:
            boot = beside.submit(device.start_unit, BOOT_REVERT)
            eventually(lambda: 'Waiting for the card' in device.log(BOOT_REVERT), 60)
            device.ask('insert_card')
            boot.result()
        self.assertEqual(device.request('POST', '/services/start').status, 200)
        device.wait_for_music(OLD)

    def test_an_import_stays_on_trial_after_a_crash_of_the_service(self):
        device = self.device()
        device.play_all_day(OLD)
        device.ask('insert_card')
        before = device.files_at_rest().keys()
        user = {'X-Forwarded-For': '10.0.0.5'}
        self.assertEqual(device.request('POST', '/restore/upgrade', None, user).status, 409)  # out of turn
        for end, status, level in ('revert', 202, OLD), ('commit', 200, NEW):
            self.assertEqual(device.upload(form(self.archive)).status, 200)
            device.request('GET', '/status', None, user)
            device.crash()
            self.assertEqual(device.status('exportImport')['currentState'],
                             {'type': 'importSuccess', 'importApplication': 'existingSite'})
            for path in '/changeLeader/start', '/import/dezuConfiguration', '/services/stop':
                self.assertEqual(device.request('POST', path, form(b''), FORM).status, 409, path)
            self.assertEqual(device.request('POST', f'/import/{end}').status, status)
            self.assertEqual(device.settled(), ('idle', 'noResult'))
            device.crash()
            self.assertEqual(device.settled(), ('idle', 'noResult'))
            device.wait_for_music(level)
            if end == 'revert':
                self.assertEqual(device.files_at_rest().keys(), before)

    def test_a_crash_in_an_export_or_import_brings_the_old_site_back(self):
        device = self.device()
        device.play_all_day(OLD)
        device.ask('insert_card')
        before = device.files_at_rest().keys()
        id = device.request('POST', '/export', {'includeAudioFiles': False}).json()['id']
        device.fault('StartService', delay=60, times=1)
        starts = len(device.calls('StartService'))
        half_an_import = unfinished('POST', f'{PREFIX}/import/dezuConfiguration', form(self.archive)[:20000])
        for request, is_in_the_middle, crashes, result in (
                (f'GET {PREFIX}/export/{id} HTTP/1.1\r\nHost: device\r\n\r\n'.encode(),
                 lambda: len(device.calls('StartService')) > starts, 1, ('exportFailed', 'exportFailed')),
                (half_an_import, lambda: 'importingFiles' in str(device.status('exportImport')), 2, ('importFailed',))):
            with self.subTest(result), device.connect('web/http') as client:
                client.sendall(request)
                eventually(is_in_the_middle, 60)
                for _ in range(crashes):  # the second one while the old site comes back
                    device.crash()
                self.assertEqual(device.settled(), ('idle', *result))
                device.wait_for_music(OLD)
        self.assertEqual(device.files_at_rest().keys(), before)

    def test_an_import_that_fails_changes_nothing(self):
        device = self.device()
        device.play_all_day(OLD)
        device.ask('insert_card')
        before = device.files_at_rest()
        for body, error in ((form(with_entry(self.archive[:1024] + bytes(1024), '/etc/passwd')), 'forbiddenContent'),
                            (form(self.archive[:len(self.archive) // 2]), 'unpackError'),
                            (form(self.archive + b'\r\n' + form(b'a second part')), 'multipartParsingError')):
            with self.subTest(error):
                self.assertEqual(device.upload(body).status, 422)
                self.assertEqual(device.settled(), ('idle', 'importFailed', error))

        with device.connect('web/http') as client:
            client.sendall(unfinished('POST', f'{PREFIX}/import/dezuConfiguration', form(self.archive)[:20000]))
            eventually(lambda: device.status('exportImport')['currentState'].get('substate') == 'importingFiles', 60)
        self.assertEqual(device.settled(), ('idle', 'importFailed', 'abortedByClient'))

        device.fault('GetDeviceInfo', reply='{"Manager": "castwarden"}', times=1)
        self.assertEqual(device.upload(form(self.archive)).status, 409)
        self.assertEqual(device.settled(), ('idle', 'importFailed', 'mixDeskOwnershipConflict'))

        device.fault('StartService', error='Broken.', times=1)
        self.assertEqual(device.upload(form(self.archive)).status, 500)
        self.assertEqual(device.settled(), ('idle', 'importFailed'))

        device.wait_for_music(OLD)
        self.assertEqual(device.files_at_rest().keys(), before.keys())

    def test_requests_out_of_turn_are_refused(self):
        device = self.device()
        unknown = '7a0c7c1e-5b0e-4f6c-9a53-0f6f4c1d2e3b'
        for method, path, body, status in (
                ('POST', '/status', None, 405), ('GET', '/nothing', None, 404), ('PUT', '/restore/start/x', b'x', 404),
                ('GET', '/export', None, 404), ('GET', f'/export/{unknown}', None, 404), ('POST', '/export', None, 400),
                ('POST', '/export', {'includeAudioFiles': 'yes'}, 400), ('POST', '/export', bytes(70000), 413),
                ('GET', '/backup/start', None, 409), ('PUT', '/restore/start', bytes(3000000), 409),
                ('POST', '/restore/revert', None, 409), ('POST', '/import/commit', None, 409),
                ('POST', '/import/dezuConfiguration', b'x', 400), ('POST', '/services/start', None, 409),
                ('POST', '/changeLeader/start', '{"newLeaderPassword": "secret', 400),
                ('POST', '/changeLeader/revert', None, 409), ('PUT', '/status/acknowledgeResult', None, 204)):
            self.assertEqual(device.request(method, path, body).status, status, path)
        self.assertNotIn('secret', device.log(UNIT))
        self.assertEqual(device.request('GET', '/status').body,
                         b'{"exportImport": {"currentState": {"type": "idle"}, "acknowledgeableResult": '
                         b'{"type": "noResult"}}, "changeLeader": {"type": "idle"}}')

    def test_a_connection_gets_its_own_reply_and_no_more(self):
        device = self.device()
        status = device.request('GET', '/status').body
        reply = device.reply_to(b'GET /status HTTP/1.1\r\nHost: device\r\nRange: bytes=5-60000\r\n\r\n')
        self.assertTrue(reply.endswith(b'\r\n\r\n' + status), reply)

        second = b'GET /status HTTP/1.1\r\nHost: device\r\n\r\n'
        length, chunked = f'Content-Length: {len(second)}\r\n', 'Transfer-Encoding: chunked\r\n'
        for request in (f'GET /status HTTP/1.1\r\n{length}Content-Length: 0\r\n\r\n',
                        f'GET /status HTTP/1.1\r\n{length}{chunked}\r\n0\r\n\r\n',
                        f'GET /status HTTP/1.1\r\n{chunked}\r\n0\r\nTrailer: x\r\n',
                        f'PUT /restore/start HTTP/1.1\r\n{length}Expect: 100-continue\r\n\r\n',
                        'GET /status HTTP/1.1\r\n\r\n'):
            reply = device.reply_to(request.replace('\r\n', '\r\nHost: device\r\n', 1).encode() + second)
            self.assertEqual(reply.count(b'HTTP/1.1 '), 1, request)

    def test_idle_clients_lock_nobody_out(self):
        device = self.device()
        status = device.request('GET', '/status').body
        pid = device.state(UNIT)['pid']
        with contextlib.ExitStack() as idle:
            def connect(number):
                client = idle.enter_context(device.connect(SOCKET))
                client.sendall(b'POST /status HTTP/1.1\r\nContent-Length: 9\r\n\r\n' * (number % 2))
            device.run('prlimit', f'--pid={pid}', '--nofile=200')
            for number in range(400):
                connect(number)
                if number % 20 == 0:
                    self.assertEqual(device.request('GET', '/status').body, status)
            idle.close()
            device.run('prlimit', f'--pid={pid}', '--nofile=40')
            for number in range(80):
                connect(number)
        self.assertEqual(device.request('GET', '/status').body, status)
        self.assertEqual(device.state(UNIT)['pid'], pid)

    def test_a_restore_whose_client_leaves_can_be_reverted(self):
        device = self.device()
        self.assertEqual(device.request('POST', '/services/stop').status, 200)
        before = {name: digest for name, digest in device.files().items() if 'transactions' not in name}
        with device.connect(SOCKET) as client:
            client.sendall(unfinished('PUT', '/restore/start', self.archive[:9000]))
            eventually(lambda: (device.directory / 'vereviz/trackvault/storage_stash').exists(), 60)
        eventually(lambda: device.request('POST', '/restore/revert').status == 200, 60)
        self.assertEqual(device.files(), before)
        self.assertEqual(device.request('POST', '/services/startfollower').status, 200)
        self.assertEqual(device.state('trackvault.service')['state'], 'active')  # it still leads


if __name__ == '__main__':
    main()
