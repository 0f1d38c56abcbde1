"""The edge API with the real brokers and web server: the site as it shows it, volumes, events, bad days, its life."""

import concurrent.futures
import contextlib
import json
import os
import signal
import sqlite3
import time
import unittest

from edge import LEADER, UNIT, EdgeTest, id_of, whole_event
from harness import LOCAL_BROKER, eventually, main

MUSIC, PAGING = (f'volumeControllers/{id_of(name)}' for name in ('zone 0 music', 'calibration paging'))
STATUS = 'event/zoa-dezu/siteStatus'


def notification(*changes):
    return {'jsonrpc': '2.0', 'method': 'custom-json-patch+json', 'params': {'path': '', 'body': changes}}


class Listener:
    """Knows of the volumes only what the WebSocket has told it."""

    def __init__(self, client):
        self._client, self.controllers = client, {}

    def hear(self):
        for change in self._client.next()['params']['body']:
            match change['op'], change['path'].split('/'):
                case 'add', ['volumeControllers']:
                    self.controllers = {controller['id']: controller for controller in change['value']}
                case 'replace', ['volumeControllers', id, member] if id in self.controllers:
                    self.controllers[id][member] = change['value']

    def hear_until_it_has(self, controllers):
        def levels(all):
            return {one['id']: (round(one['volume'], 2), one['muted']) for one in all}
        while levels(self.controllers.values()) != levels(controllers):
            self.hear()


class Showing(EdgeTest):
    def test_targets_and_status(self):
        for number, state in enumerate([('pending', 'normal'), ('online', 'outdated'), ('offline', 'normal')], 1):
            status = self.leader.record('devices', id_of(f'device {number}'))['status']
            self.leader.set(f'/devices/{id_of(f"device {number}")}/status',
                            status | {'connectionState': state[0], 'compatibilityStatus': state[1]})
        targets = self.read('targets')
        self.assertEqual([target['status']['type'] for target in targets[:4]], ['ok', 'pending', 'warning', 'error'])
        self.assertEqual(self.read(f'targets/{id_of("zone 1")}'), {
            'type': 'physicalZone', 'id': id_of('zone 1'), 'niceName': 'Café',
            'children': [{'type': 'device', 'id': id_of('device 1')}]})
        self.assertEqual(len(targets), 7)

        status = self.site.expect('zoa-dezu', 'GET', '/internal/siteStatus').json()
        self.assertEqual(list(status), ['apiVersion', 'site', 'devices', 'physicalZones', 'pagingSources'])
        self.assertEqual((status['site']['id'], status['site']['leader']), (self.site.id, id_of('device 0')))
        self.assertEqual([device['pagingSource']['intermediaryDeviceSuitability'] for device in status['devices']],
                         ['notRecommended', 'recommended', 'notRecommended', 'recommended'])
        self.assertEqual(status['devices'][0]['status']['siteId'], self.site.id)

    def test_sessions_are_the_paging_sources(self):
        destinations = {'physicalZones': [id_of('zone 2')], 'devices': [id_of('device 1')]}
        ids = [self.expect(201, 'POST', 'pagingSources', body)['id'] for body in (
            {'type': 'externalRtp', 'prio': 10, 'niceName': 'Stream',
             'options': {'destinations': destinations,
                         'externalRtpHost': {'multicastAddress': '239.1.1.1', 'port': 50}}},
            {'type': 'quirnTalkback', 'prio': 20, 'options': {'deviceId': id_of('device 0')}})]
        self.assertEqual(self.read('audioSessions'), [
            {'id': ids[0], 'type': 'externalRtp', 'targets': [id_of('zone 2'), id_of('device 1')], 'prio': 10,
             'niceName': 'Stream', 'port': 50, 'multicastAddress': '239.1.1.1'},
            {'id': ids[1], 'type': 'quirnTwoWay', 'intermediaryDevice': id_of('device 0'), 'prio': 20}])
        self.assertEqual(self.read('siteStatus')['devices'][0]['pagingSource']['pagingSourceIds'], [ids[1]])

    def test_refusals(self):
        as_json = {'Content-Type': 'Application/JSON; charset=utf-8'}
        for request, status, reason, text in [
            (('GET', 'speakers'), 404, 'ResourceCollectionNotFound', ''),
            (('GET', 'targets/1'), 400, 'RequestInvalidEndpoint', ''),
            (('GET', f'{MUSIC}/volume'), 400, 'RequestInvalidEndpoint', ''),
            (('DELETE', 'targets'), 405, 'MethodNotAllowed', ''),
            (('OPTIONS', MUSIC), 405, 'MethodNotAllowed', ''),
            (('GET', f'targets/{id_of("calibration")}'), 404, 'ResourceInstanceNotFound', 'No target exist'),
            (('GET', f'audioSessions/{id_of("none")}'), 404, 'ResourceInstanceNotFound', 'Entry not found: '),
            (('POST', 'audioSessions', 'null', as_json), 400, 'RequestInvalidEndpoint', 'Not supported.'),
            (('POST', 'audioSessions', {}), 400, 'InvalidPayload', 'Could not parse from json: invalid type: map'),
            (('PATCH', MUSIC, '{}'), 400, 'InvalidPayload', 'Unknown content-type. Data cannot be parsed.'),
            (('PATCH', MUSIC, b'{"\xff', as_json), 400, 'InvalidPayload', 'Could not parse from json: '),
            (('PATCH', MUSIC, ' ' * 2 ** 20 + '{}', as_json), 400, 'InvalidPayload', 'Could not read the body: '),
            (('PATCH', MUSIC, {'volume': 100.5}), 400, 'InvalidPayload', 'Volume not in valid range.'),
            (('PATCH', PAGING, {'volume': 1, 'muted': True}), 400, 'InvalidPayload', 'Mute not allowed'),
        ]:
            with self.subTest(request=request):
                error = self.expect(status, *request)
                self.assertEqual((error['code'], error['errors'][0]['reason']), (status, reason))
                self.assertIn(text, error['message'])
        self.assertEqual(self.expect(400, 'GET', f'siteStatus/{id_of("none")}'),
                         {'code': 'RequestInvalidEndpoint', 'message': 'Not supported'})

    def test_volumes_reach_the_leader_and_every_listener(self):
        with self.listen() as client:
            listener = Listener(client)
            listener.hear()
            self.leader.set(f'/classSettings/{id_of("calibration music")}/maxVolume', -10)
            self.leader.requests()
            self.assertEqual(self.expect(200, 'PATCH', MUSIC, {'volume': 50, 'muted': True})['volume'], 50)
            self.expect(200, 'PATCH', PAGING, {'volume': 25})
            self.expect(200, 'PATCH', PAGING, {'other': 1})
            self.assertEqual([(request['path'][-36:], request['body']) for request in self.leader.requests()], [
                (id_of('zone 0 music'), '{"type":"classSetting","gainOffset":-35.0,"mute":true}'),
                (id_of('calibration localSources'), '{"type":"classSetting","gainOffset":-45.0,"mute":null}'),
                (id_of('calibration paging'), '{"type":"classSetting","gainOffset":-45.0,"mute":null}')])
            self.leader.set(f'/classSettings/{id_of("zone 1 music")}/gainOffset', -20)
            listener.hear_until_it_has(self.read('volumeControllers'))

            self.site.kill('mosquitto-zuzov-idiz.service')
            self.leader.set(f'/classSettings/{id_of("zone 2 music")}/mute', True)
            listener.hear_until_it_has(self.read('volumeControllers'))

            client.send({'jsonrpc': '2.0', 'id': 1, 'method': 'get', 'params': {'path': 'targets'}})
            error = eventually(lambda: client.next().get('error'))
            self.assertEqual(error['errors'][0]['reason'], 'UnsupportedMethod')


class BadDays(EdgeTest):
    def tearDown(self):
        self.leader.release()
        self.assertEqual(self.expect(200, 'PATCH', MUSIC, {'volume': 75})['volume'], 75)
        self.assertEqual(self.site.state(UNIT)['starts'], 1)

    def test_site_file_missing_or_broken(self):
        file = self.site.directory / 'vereviz/zuzov-idiz/v2_configuration.json'
        file.unlink()
        self.assertEqual(self.expect(409, 'GET', 'siteStatus')['message'], 'Audio Site config does not exist.')
        file.write_text('{"public":')
        self.assertIn('EOF while parsing', self.expect(500, 'GET', 'targets')['message'])
        with self.listen() as client, self.center('error/#') as center:
            self.assertEqual(client.next()['params'], {'path': 'zoa-dezu/internal', 'body': []})
            file.write_text('{}')
            self.site.publish(f'zuzov-idiz/{self.site.id}/sites/{self.site.id}', notification())
            eventually(lambda: 'missing field `public`' in whole_event(center)[2]['message'])
        self.leader.write_file()

    def test_leader_fails(self):
        for fault, text in [({'how': 'drop'}, ''), ({'how': 'timeout'}, 'Max timeout was reached'),
                            ({'how': 'refuse', 'status': 200, 'body': '\xff'}, 'expected value')]:
            self.leader.fault(**fault)
            self.assertIn(text, self.expect(500, 'PATCH', MUSIC, {'volume': 1})['message'])
        for unit in 'sitewright-leader.socket', LEADER:
            self.site.stop_unit(unit)
        self.expect(500, 'PATCH', MUSIC, {'volume': 1})
        self.site.start_unit('sitewright-leader.socket')

    def test_garbage_on_the_broker(self):
        topic = f'zuzov-idiz/{self.site.id}/classSettings/nonsense'
        self.site.run('sh', '-c', f"printf '\\377' | mosquitto_pub --unix /run/{LOCAL_BROKER} -t {topic} -s -r")
        self.site.publish(topic, '[')
        self.site.publish(topic, notification({'op': 'add', 'path': ''}))
        for text in ('Got invalid UTF-8 from audio site: ', 'Could not parse audio site message: ',
                     'Could not handle volume events. Error from parse resource id: '):
            eventually(lambda: text in self.site.log(UNIT))

    def test_a_hanging_device_holds_up_no_read_and_no_volume_and_its_client_may_leave(self):
        self.leader.fault(how='hold', path='/api/proxy/')
        body = json.dumps({'type': 'lineIn', 'prio': 1, 'options': {'deviceId': id_of('device 1')}})
        with self.site.connect('zoa-dezu/httpproxy') as leaving:
            leaving.sendall(f'POST /internal/pagingSources HTTP/1.1\r\nHost: a\r\nContent-Type: application/json\r\n'
                            f'Content-Length: {len(body)}\r\n\r\n{body}'.encode())
            eventually(self.leader.held)
        with self.listen() as client:
            listener = Listener(client)
            listener.hear()
            self.leader.set(f'/devices/{id_of("device 2")}/niceName', 'Waits for its turn')
            self.leader.set(f'/classSettings/{id_of("zone 1 music")}/mute', True)
            self.expect(200, 'PATCH', MUSIC, {'volume': 10})
            listener.hear_until_it_has(self.read('volumeControllers'))
        self.assertEqual(self.read('siteStatus')['pagingSources']['instances'], [])
        self.assertEqual(self.leader.held(), 1)
        self.leader.release()
        eventually(lambda: self.read('audioSessions'))

    @unittest.skipIf('sanitize' in os.environ.get('SITE_BUILD', ''), 'a sanitizer keeps what is given back')
    def test_readers_who_wait_for_a_device_hold_no_copy_of_the_site(self):
        def memory():
            _, status = self.site.run('cat', f'/proc/{self.site.state(UNIT)["pid"]}/status')
            return int(status.split('VmRSS:')[1].split()[0]) // 1000

        self.leader.new_site(devices=500)
        id = self.expect(201, 'POST', 'pagingSources', {'type': 'sipPaging', 'prio': 1, 'options': {
            'deviceId': id_of('device 1')}})['id']
        self.read(f'pagingSources/{id}')
        before = memory()
        self.leader.fault(how='hold', path='/api/proxy/', count=100)
        with concurrent.futures.ThreadPoolExecutor(50) as pool:
            replies = [pool.submit(self.read, f'pagingSources/{id}') for _ in range(50)]
            eventually(lambda: self.leader.held() == 50)
            grown = memory() - before
            self.leader.release()
        self.assertEqual({reply.result()['id'] for reply in replies}, {id})
        self.assertLess(grown, 30)
        self.expect(200, 'DELETE', f'pagingSources/{id}')


class Center(EdgeTest):
    def test_a_large_status_arrives_in_chunks_when_it_has_changed_and_when_the_link_is_back(self):
        def expected():
            return {name: value for name, value in self.read('siteStatus').items() if name != 'apiVersion'}

        self.leader.new_site(devices=500, zones=20, device_name='"Größe" \\ «{}» ' + '"é"' * 40)
        with self.center(STATUS) as center:
            self.leader.set(f'/zones/{id_of("zone 0")}/niceName', 'First')
            _, first, status = whole_event(center)
            while status['physicalZones'][0]['name'] != 'First':
                _, first, status = whole_event(center)
            self.assertEqual(status, expected())

            self.leader.set(f'/zones/{id_of("zone 0")}/niceName', 'First')
            time.sleep(1.5)
            self.leader.set(f'/zones/{id_of("zone 0")}/niceName', 'Second')
            _, second, status = whole_event(center)
            self.assertEqual((second, status['physicalZones'][0]['name']), (first + 1, 'Second'))

        # The service sleeps until the center listens again: the status is not retained.
        self.site.kill(UNIT, signal.SIGSTOP)
        for broker in 'external-broker.service', 'mosquitto-zuzov-idiz.service':
            self.site.kill(broker)
            eventually(lambda: (state := self.site.state(broker))['starts'] == 2 and state['state'] == 'active')
        with self.center(STATUS) as center:
            self.site.kill(UNIT, signal.SIGCONT)
            _, third, status = whole_event(center)
            self.assertEqual((third, status), (second + 1, expected()))


class FullDisk(EdgeTest):
    def test_what_the_center_could_not_be_told_follows_when_there_is_room(self):
        disk, source = '/etc/vereviz/zoa-edge-api', id_of(f'{id_of("device 1")} HardwareAudioInput0')
        self.site.stop_unit(UNIT)
        self.assertEqual(self.site.run('mount', '-t', 'tmpfs', '-o', 'size=1m', 'none', disk), (0, ''))
        self.site.start_unit(UNIT)
        id = self.expect(201, 'POST', 'pagingSources',
                         {'type': 'lineIn', 'prio': 1, 'options': {'deviceId': id_of('device 1')}})['id']
        with self.center(STATUS, f'event/zoa-dezu/pagingSourceActive/{id}') as center:
            self.site.run('sh', '-c', f'cat /dev/zero > {disk}/filler')
            self.leader.set(f'/zones/{id_of("zone 0")}/niceName', 'Kept back')
            self.leader.set(f'/sources/{source}/status', {'active': True})
            eventually(lambda: self.site.log(UNIT).count('Failed to publish') > 1)
            time.sleep(1.5)  # the status is built at most once a second
            self.site.run('rm', f'{disk}/filler')
            self.expect(200, 'PATCH', MUSIC, {'volume': 40})
            due = {id: {'active': True}, 'siteStatus': 'Kept back'}
            while due:
                topic, _, payload = whole_event(center)
                name = topic.split('/')[-1]
                if due.get(name) == (payload['physicalZones'][0]['name'] if name == 'siteStatus' else payload):
                    del due[name]


class Life(EdgeTest):
    def row(self, table, id, value=None):
        column = 'value' if table == 'zoa_dezu_system' else 'blob'
        with contextlib.closing(sqlite3.connect(self.folder / 'db.sqlite')) as db, db:
            if value is not None:
                db.execute(f'DELETE FROM {table} WHERE id = ?', [id])
            if value:
                db.execute(f'INSERT INTO {table} VALUES (?, ?)', [id, value.encode()])
            return b''.join(row[0] for row in db.execute(f'SELECT {column} FROM {table} WHERE id = ?', [id])).decode()

    def ends(self):
        eventually(lambda: self.site.state(UNIT)['state'] == 'inactive', 30)

    def test_upgrade(self):
        self.site.stop_unit(UNIT)
        file = self.site.directory / 'vereviz/zuzov-idiz/data_store.json'
        low = '{"SonveraDezu":{"audioProfiles":{"latency":{"paging":"ultraLow"}}}}'
        both = '{"SonveraDezu":{"audioProfiles":{"latency":{"paging":"low"},"sound":{"paging":"none"}}}}'
        for version, store, code, said, after in [
            ('"R2"', low, 0, '', ('"R2"', 'music', 'normal')),
            ('"V1"', low, 0, '', ('"R2"', 'music', 'ultraLow')),
            ('"R1"', both, 0, '', ('"R2"', 'none', 'low')),
            ('"R1"', None, 0, 'Data store file does not exist.', ('"R2"', 'music', 'normal')),
            ('"V1"', '{}', 1, 'missing field `SonveraDezu`', ('"V1"', 'music', 'normal')),
            ('"R3"', low, 1, 'Upgrade failed. Version Error: ', ('"R3"', 'music', 'normal')),
            ('', low, 1, 'Version number not set', ('', 'music', 'normal')),
        ]:
            with self.subTest(version=version, store=store):
                self.row('zoa_dezu_system', 'version', version)
                self.row('zoa_dezu_collections', 'pagingSources',
                         '{"defaultSoundProfile":"music","defaultLatency":"normal"}')
                file.write_text(store) if store else file.unlink()
                ended, output = self.site.run('zoa-edge-api', '-u')
                self.assertEqual(ended, code, output)
                self.assertIn(said, output)
                self.assertEqual(list(self.folder.glob('db.sqlite-*')), [])
                defaults = json.loads(self.row('zoa_dezu_collections', 'pagingSources'))
                self.assertEqual((self.row('zoa_dezu_system', 'version'), *defaults.values()), after)
        (self.folder / 'db.sqlite').unlink()
        self.assertEqual(self.site.run('zoa-edge-api', '-u'), (0, ''))
        self.assertFalse((self.folder / 'db.sqlite').exists())

    def test_sigterm_leaves_a_hanging_change_to_the_next_start(self):
        self.site.start_unit(UNIT)
        before = self.leader.site()
        self.leader.fault(how='hold')
        with concurrent.futures.ThreadPoolExecutor() as pool:
            pool.submit(self.api, 'POST', 'pagingSources', {'type': 'externalRtp', 'prio': 1, 'options': {}})
            eventually(self.leader.held)
            self.site.stop_unit(UNIT)
        self.assertTrue(self.site.log('site').endswith(f'{UNIT}: ended with 0\n'), self.site.log('site'))
        self.leader.release()
        self.assertNotEqual(self.leader.site(), before)
        self.site.start_unit(UNIT)
        eventually(lambda: self.leader.site() == before)

    def test_listeners_get_the_volumes_again_when_the_broker_comes_late(self):
        self.site.stop_unit(UNIT)
        self.site.stop_unit('mosquitto-zuzov-idiz.service')
        self.site.start_unit(UNIT)
        with self.listen() as client:
            client.next()
            self.site.start_unit('mosquitto-zuzov-idiz.service')
            self.assertEqual([(change['op'], change['path']) for change in client.next()['params']['body']],
                             [('add', 'volumeControllers')])

    def test_the_site_is_destroyed_and_another_one_made(self):
        self.expect(200, 'PATCH', 'pagingSources', {'defaultLatency': 'normal'})
        settings = json.loads(self.site.settings_file.read_text())
        half = self.folder / '.atomicwriteAbc123/tmpfile.tmp'  # of a killed writer
        half.parent.mkdir()
        half.write_text('{')
        self.site.settings_file.unlink()
        self.ends()
        follower = settings | {'isLeader': False}
        for content, said in (None, 'No site has been created. Exiting.'), (follower, 'not the leader'):
            if content:
                self.site.settings_file.write_text(json.dumps(content))
            starts = self.site.state(UNIT)['starts']
            self.assertEqual(self.api('GET', 'targets').status, 502)
            self.ends()
            self.assertIn(said, self.site.log(UNIT))
            self.assertEqual((self.site.state(UNIT)['starts'], list(self.folder.iterdir())), (starts + 1, []))
        self.site.settings_file.write_text(json.dumps(settings))
        self.assertEqual(self.read('siteStatus')['pagingSources'],
                         {'instances': [], 'defaultSoundProfile': 'speechClarity', 'defaultLatency': 'low'})


if __name__ == '__main__':
    main()
