"""Paging sources of every kind, as their clients, the site and the devices see them; and what others do to the site."""

import collections
import concurrent.futures
import itertools
import json
import subprocess
import uuid

from edge import UNIT, EdgeTest, id_of
from harness import EXTERNAL_BROKER, eventually, main
from paging import A, B, C, EVERYWHERE, LEADING, SECRET, PagingTest, certificate, sip, source, tls

from new_site import link, reference

ACTIVE = 'event/zoa-dezu/pagingSourceActive'
ECHO = 'AudioSource.A0.VerevizProcessing.EchoCancellingEnabled'
SITE_SOURCES = {'lineIn': 'HardwareAudioInput0', 'quirnMediaClip': 'QUIRNMediaClip', 'quirnPaging': 'QUIRNAudio',
                'quirnTalkback': 'QUIRNAudio', 'sipTalkback': 'SIP', 'sipPaging': 'SIP', 'externalRtp': 'externalRtp'}


def add(path, value):
    return {'op': 'add', 'path': path, 'value': value}


def remove(path):
    return {'op': 'remove', 'path': path}


class Sources(PagingTest):
    maxDiff = None

    def in_site(self, id):
        """A paging source's zone, selection and source."""
        site = {record['id']: record for records in self.leader.site().values() for record in records}
        zone = site[json.loads(self.rows()[id])['zone_id']]
        selection, = (site[listed['id']] for listed in site[zone['destinationConfig']['id']]['sourceSelections'])
        return zone, selection, site[selection['source']['id']]

    def assert_no_secret_in(self, *things):
        keys = [certificate(name)['key'].splitlines()[1] for name in ('client', 'new')]
        files = [path.read_bytes().decode('latin-1') for path in self.folder.iterdir()]
        for thing in *things, self.site.log(UNIT), *files:
            self.assertFalse([secret for secret in (SECRET, *keys) if secret in str(thing)])


class Kinds(Sources):
    site_options = EdgeTest.site_options | {'environment': {'LOG_FILTER': 'debug'}}

    def assert_plays(self, id, kind, device, **values):
        zone, selection, played = self.in_site(id)
        talkback = kind.endswith('Talkback')
        self.assertEqual(played['type'], SITE_SOURCES[kind])
        self.assertEqual({name: (played | selection | zone)[name] for name in values}, values)
        self.assertEqual([child['id'] for child in zone['childDevices']], [device if talkback else A])
        if kind == 'externalRtp':
            return
        self.assertEqual((played['device']['id'], played['class'], played['fullDuplex']), (device, 'paging', talkback))
        state = self.device(device)
        self.assertEqual(state['parameters']['AudioSource.A0.AudioSupport'] == 'yes', talkback or kind == 'lineIn')
        self.assertEqual(state['parameters'][ECHO] == 'yes', talkback)
        accounts = {(id, account['Password']) for id, state in self.leader.devices().items()
                    for account in state['accounts'].values()}
        self.assertEqual(accounts, {(device, SECRET)} if kind.startswith('sip') else set())

    def test_each_kind_is_made_read_changed_moved_replaced_and_deleted(self):
        for kind in SITE_SOURCES:
            with self.subTest(kind):
                self.start_afresh()
                self.show_sip_sources()
                before = self.site_picture()
                options = ({} if kind.endswith('Talkback') else {'destinations': EVERYWHERE}) | (
                    {'sip': sip()} if kind.startswith('sip') else {})
                made = self.create(kind, A, 'highest', 'First', **options)
                id, path = made['id'], f'pagingSources/{made["id"]}'
                self.assertEqual(self.read(path), made)
                self.assertEqual((made['type'], made['prio'], made['latency']), (kind, 4501, 'default'))
                self.assert_plays(id, kind, A, niceName='First', prio=4501, latency='low', gainOffset=0)

                values = {'niceName': 'Second', 'prio': 7, 'latency': 'normal', 'gainOffset': -1.5}
                self.assertEqual(self.expect(200, 'PATCH', path, values), made | values)
                self.assert_plays(id, kind, A, **values)

                moved = self.expect(200, 'PATCH', path, {'options': {'deviceId': B}})
                self.assertEqual(moved['options'].get('deviceId'), None if kind == 'externalRtp' else B)
                self.expect(200, 'PATCH', 'pagingSources',
                            {'defaultSoundProfile': 'none', 'defaultLatency': 'ultraLow'})
                self.assert_plays(id, kind, B, soundProfile='none', **values)

                self.assertEqual(self.expect(200, 'PUT', path, source(kind, C, 9, **options))['id'], id)
                self.assert_plays(id, kind, C, niceName=None, prio=9, latency='ultraLow')

                self.assertEqual(self.expect(200, 'DELETE', path), {'id': id, 'message': 'Paging source deleted'})
                self.assertEqual(self.refusal('DELETE', path), (404, 'Entry not found: pagingSources'))
                self.assertEqual(self.site_picture(), before)

    def test_what_listeners_hear(self):
        def hear(*request):
            reply = self.api(*request).json()
            entries = self.heard(client)
            return reply, {entry['path'].split('/', 1)[-1]: entry.get('value') for entry in entries}

        other = self.create('externalRtp', prio=50)['id']
        with self.listen() as client:
            client.next()
            made, news = hear('POST', 'pagingSources', source('lineIn', prio=50))
            id, path = made['id'], f'pagingSources/{made["id"]}'
            self.assertEqual(news[f'instances/{id}'], made | {'active': False})
            self.assertEqual((news[f'{A}/pagingSourceIds'], news[f'instances/{other}/prio']), ([id], 49))

            _, news = hear('PATCH', path, {'prio': 'lowest', 'options': {'deviceId': B}})
            self.assertEqual(news[f'instances/{id}'], {'prio': 48, 'options': {'deviceId': B}, 'active': False})
            self.assertEqual([(news[device]['pagingSourceIds'], news[device]['pagingSourceAvailability']['lineIn'])
                              for device in (A, B)], [([], True), ([id], False)])

            _, news = hear('PUT', path, source('quirnPaging', B))
            self.assertEqual((news[B]['pagingSourceIds'], news[f'{B}/pagingSourceIds']), ([id], [id]))
            self.assertTrue(news[B]['pagingSourceAvailability']['lineIn'])

            _, news = hear('DELETE', path)
            self.assertEqual((news[B]['pagingSourceIds'], news[f'instances/{id}']), ([], None))
            _, news = hear('PATCH', 'pagingSources', {'defaultLatency': 'normal'})
            self.assertEqual(news, {'defaultLatency': 'normal', 'defaultSoundProfile': 'speechClarity'})

    def test_sip_over_tls(self):
        def transport(reply):
            return reply['options']['sip']['sipAccount']['transportMode']

        def assert_holds(device, reply, *names):
            shown = [transport(reply)['clientCertificate'], *transport(reply)['serverCaCertificates']]
            for details, name in zip(shown, names, strict=True):
                printed = subprocess.run(['openssl', 'x509', '-noout', '-fingerprint', '-sha256'], text=True,
                                         input=certificate(name)['certificate'], capture_output=True).stdout
                self.assertEqual(details['sha256Fingerprint'], printed.split('=')[1].strip().replace(':', '').lower())
            held = {id: set(state['certificates']) for id, state in self.leader.devices().items()
                    if state['certificates']}
            self.assertEqual(held, {device: {details['alias'] for details in shown}})
            self.assertEqual(self.device(device)['accounts']['desk']['Certificate'], shown[0]['alias'])

        self.leader.sip_delay(seconds=0.3)
        with self.listen() as client:
            made = self.create('sipPaging', 'auto', name='<Café & bar> ' + 'é' * 60,
                               sip=sip(tls(), disableTcpSwitch=True),
                               destinations={'physicalZones': [id_of('zone 0')], 'devices': []})
            path = f'pagingSources/{made["id"]}'
            assert_holds(C, made, 'client', 'one', 'two')  # the zone's other device is the leader
            self.assertEqual(made['options']['sip']['sipOptions']['turnServers'],
                             [{'server': 'turn.example', 'username': 't'}])
            self.assertEqual([tuple(attribute.values()) for attribute in self.device(C)['sip']['Attribute']],
                             [('AudioDirection', 'recvonly'), ('MaxCallDuration', '90'), ('DisableTCPSwitch', 'true')])
            self.assertEqual(self.device(C)['sip']['RTPStartPort'], 4000)

            self.assertEqual(self.refusal('PATCH', path, {'options': {'deviceId': B}}), (400, (
                'Invalid parameters given: '
                'A client certificate must be supplied since this cannot be moved to another device.')))
            moved = self.expect(200, 'PATCH', path, {'options': {'deviceId': B, 'sip': {
                'sipAccount': {'password': f'{SECRET} 2', 'transportMode': tls('new', None)}}}})
            assert_holds(B, moved, 'new', 'one', 'two')
            changed = self.expect(200, 'PATCH', path, {'options': {'sip': {
                'sipAccount': {'transportMode': {'type': 'tls', 'serverCaCertificates': []}}}}})
            assert_holds(B, changed, 'new')

            self.leader.requests()
            self.assertNotIn('sip', self.read('pagingSources')['instances'][0]['options'])
            minimal = self.expect(200, 'PATCH', path, {}, {'Minimal-Response': 'yes'})
            self.assertNotIn('sip', minimal['options'])
            self.assertEqual([request['path'] for request in self.leader.requests()], ['/v3.0'])

            self.leader.load_devices(state={B: {'accounts': {'desk': {'Password': 987654321987654321}}}})
            self.expect(500, 'GET', path)
            self.assertNotIn('987654321987654321', self.site.log(UNIT))
            self.leader.load_devices(state={B: {'accounts': {}}})
            self.assertEqual(self.refusal('GET', path), (500, 'The underlying sip account was not found'))
            self.expect(200, 'DELETE', path)
            self.assertEqual(self.device(B)['certificates'], {})
            self.assert_no_secret_in(made, moved, changed, self.heard(client))

    def test_refusals_change_nothing(self):
        self.show_sip_sources()
        self.create('quirnPaging', B)
        talkback, plain = (f'pagingSources/{self.create(kind)["id"]}' for kind in ('quirnTalkback', 'sipPaging'))
        stranger, broken = str(uuid.uuid4()), tls() | {'clientCertificate': {'certificate': 'x', 'key': 'y'}}
        taken = 'Paging source of type {} is not compatible with other configured paging sources for device: {}'
        before = self.picture()
        for request, status, message in [
            (('POST', 'pagingSources', source('lineIn')), 409, taken.format('LineIn', A)),
            (('PATCH', talkback, {'options': {'deviceId': B}}), 409, taken.format('QuirnTalkback', B)),
            (('PUT', talkback, source('quirnPaging', B)), 409, taken.format('QuirnPaging', B)),
            (('PATCH', talkback, {'options': {'deviceId': stranger}}), 404, f'Provided deviceId {stranger} did not'),
            (('PATCH', talkback, {'options': {'destinations': {}, 'sip': {}}}), 400, 'sip option not allowed'),
            (('PATCH', plain, {'options': {'sip': {'sipAccount': {'userId': 'a'}}}}), 400, 'Missing required param'),
            (('POST', 'pagingSources', source('sipPaging', C, sip=sip(broken))), 400, 'certificate is not valid'),
            (('POST', 'pagingSources', source('sipPaging', C, sip=sip(tls(authorities=['one'] * 11)))), 400, 'at 10'),
            (('POST', 'pagingSources', source('sipPaging', C, sip=sip(audioCodecs=[]))), 400, 'atleast one audio'),
            (('PATCH', 'pagingSources', {'defaultLatency': 'default'}), 400, 'unknown variant `default`'),
        ]:
            with self.subTest(message):
                answered, said = self.refusal(*request)
                self.assertEqual((answered, message in said), (status, True), said)
                self.assertEqual(self.picture(), before)

    def test_of_twenty_at_once_one_gets_the_device(self):
        with concurrent.futures.ThreadPoolExecutor(20) as pool:
            replies = pool.map(lambda _: self.api('POST', 'pagingSources', source('quirnTalkback')), range(20))
        self.assertEqual(collections.Counter(reply.status for reply in replies), {201: 1, 409: 19})


class Others(Sources):
    def instances(self):
        self.settle()
        return self.read('pagingSources')['instances']

    def retained(self, id):
        with self.center(f'{ACTIVE}/{id}', 'mark') as center:
            self.site.publish(f'site/{self.site.id}/mark', 'mark', broker=EXTERNAL_BROKER)
            return [event and json.loads(event['payload'])
                    for _, event in iter(center.next, (f'site/{self.site.id}/mark', 'mark'))]

    def take(self, device, kind='QUIRNAudio'):
        """What others do to page with a device's source."""
        return [remove(f'/sourceSelections/{id_of(f"{device} {kind} selection")}'),
                add(f'/sources/{id_of(f"{device} {kind}")}/class', 'paging')]

    def zone_of_others(self, zone, selection, device, kind='QUIRNAudio'):
        config = str(uuid.uuid4())
        return [*self.take(device, kind),
                add(f'/destinationConfigs/{config}', {'sourceSelections': [reference(selection)]}),
                add(f'/zones/{zone}', {'type': 'zone', 'tags': ['pagingSource'], 'childZones': [], 'childSinks': [],
                                       'childDevices': [], 'destinationConfig': reference(config)}),
                add(f'/sourceSelections/{selection}', {'source': link(f'{device} {kind}'), 'prio': 4700})]

    def test_a_zone_of_others_is_adopted_followed_and_forgotten(self):
        zone, selection = (str(uuid.uuid4()) for _ in range(2))
        self.leader.batch(changes=self.zone_of_others(zone, selection, A))
        adopted, = self.instances()
        self.assertEqual((adopted['type'], adopted['prio'], adopted['options']['deviceId']), ('quirnPaging', 4700, A))

        with self.listen() as client:
            client.next()
            self.leader.batch(changes=[*self.take(B),
                                       add(f'/sourceSelections/{selection}/source', link(f'{B} QUIRNAudio')),
                                       add(f'/zones/{zone}/childDevices', [reference(C)])])
            path = f'pagingSources/instances/{adopted["id"]}/options/destinations/devices'
            self.assertIn({'op': 'replace', 'path': path, 'value': [C]}, self.heard(client))
        # What is announced late doesn't take it back.
        self.leader.announce(op='replace', path=f'/sourceSelections/{selection}/source', value=link(f'{A} QUIRNAudio'))
        self.leader.announce(op='remove', path=f'/zones/{zone}/niceName')
        self.assertEqual([instance['options']['deviceId'] for instance in self.instances()], [B])

        record, second, third = self.leader.record('zones', zone), *(str(uuid.uuid4()) for _ in range(2))

        def another(selection, device):
            config = record['destinationConfig']['id']
            return [*self.take(device), add(f'/sourceSelections/{selection}', {'source': link(f'{device} QUIRNAudio')}),
                    add(f'/destinationConfigs/{config}/sourceSelections/-', reference(selection))]

        for changes, device in [([remove(f'/zones/{zone}'), add(f'/zones/{zone}', record)], B),
                                ([remove(f'/sourceSelections/{selection}'), *another(second, C)], C),
                                (another(third, LEADING), C), ([remove(f'/sourceSelections/{second}')], LEADING)]:
            self.leader.batch(changes=changes)
            self.assertEqual([instance['options']['deviceId'] for instance in self.instances()], [device])

        self.leader.batch(changes=[remove(f'/zones/{zone}')])
        self.assertEqual(self.instances(), [])
        log, id = self.site.log(UNIT), adopted['id']
        for line in (f'Adopted zone {zone} as paging source {id}, QuirnPaging of device {A}.',
                     f'{id} follows its zone to QuirnPaging of device {B}.', f'{id} is forgotten. Paging zone {zone} is'):
            self.assertEqual(log.count(line), 1, line)

    def test_a_zone_of_ours_without_a_row_is_adopted(self):
        def shown():
            return [(one['type'], one['niceName'], one['prio'], one['options']) for one in self.instances()]

        untouched = self.site_picture()
        self.leader.fault(how='timeout', path='/v3.0')
        self.leader.fault(how='refuse', path='/v3.0', count=3)
        self.expect(500, 'POST', 'pagingSources', source('lineIn', A, 10, 'Gate'))
        left, = shown()
        self.assertEqual(left[:3], ('lineIn', 'Gate', 10))

        self.create('externalRtp', prio=20)
        before = shown()
        self.site.stop_unit(UNIT)
        for file in self.folder.glob('db.sqlite*'):
            file.unlink()
        self.site.start_unit(UNIT)
        eventually(lambda: shown() == before)
        for id in self.rows():
            self.expect(200, 'DELETE', f'pagingSources/{id}')
        self.assertEqual(self.site_picture(), untouched)

    def test_a_source_that_plays_another_record_of_its_input_can_be_replaced(self):
        broken, id = (self.create('lineIn', device)['id'] for device in (B, A))  # one that the site must be read anew for
        _, selection, played = self.in_site(id)
        self.leader.batch(changes=[
            add(f'/destinationConfigs/{self.in_site(broken)[0]["destinationConfig"]["id"]}/sourceSelections', []),
            add(f'/sources/{id_of("double")}', played),
            add(f'/sourceSelections/{selection["id"]}/source', link('double'))])
        self.expect(200, 'PUT', f'pagingSources/{id}', source('lineIn', A))
        self.settle()
        self.assertEqual(self.rows().keys(), {broken, id})

    def test_sources_go_with_their_zones_and_selections_also_while_the_service_is_away(self):
        for away in False, True:
            ids = [self.create('externalRtp', prio=prio)['id'] for prio in range(4)]
            zones, selections, _ = zip(*map(self.in_site, ids))
            if away:
                self.site.stop_unit(UNIT)
            self.leader.batch(changes=[remove(f'/zones/{zones[0]["id"]}')] + [
                remove(f'/sourceSelections/{selection["id"]}') for selection in selections[1:3]])
            self.leader.announced()
            self.start()
            eventually(lambda: self.rows().keys() & ids == {ids[3]})
            self.assertEqual([zone for zone in zones if zone in self.leader.site()['zones']], [zones[3]])
            eventually(lambda: [self.retained(id) for id in ids] == [[], [], [], [{'active': False}]])

    def shown(self):
        reply = self.api('GET', 'pagingSources')
        return sorted((one['type'], one['options']['deviceId'], one['niceName'])
                      for one in reply.json()['instances']) if reply.status == 200 else reply.body

    def test_what_others_did_while_the_service_or_the_broker_was_away(self):
        for unit in UNIT, 'mosquitto-zuzov-idiz.service':
            with self.subTest(unit):
                self.start_afresh()

                def meanwhile(*changes):
                    self.settle()
                    self.site.stop_unit(unit)
                    self.leader.batch(changes=changes, heard=False)
                    self.site.start_unit(unit)

                zone, selection, *new = (str(uuid.uuid4()) for _ in range(4))
                meanwhile(*self.zone_of_others(zone, selection, A, 'QUIRNMediaClip'))
                eventually(lambda: self.shown() == [('quirnMediaClip', A, None)])

                line_in, paging = (self.in_site(self.create(kind, B)['id']) for kind in ('lineIn', 'quirnPaging'))
                meanwhile(add(f'/sourceSelections/{line_in[1]["id"]}/source', link(f'{C} HardwareAudioInput0')),
                          add(f'/zones/{line_in[0]["id"]}/niceName', 'Moved'),
                          *self.take(C), add(f'/sourceSelections/{paging[1]["id"]}/source', link(f'{C} QUIRNAudio')),
                          # Another one under the same ids.
                          remove(f'/zones/{zone}'), remove(f'/sourceSelections/{selection}'),
                          *self.zone_of_others(zone, selection, LEADING),
                          *self.zone_of_others(*new, B, 'QUIRNMediaClip'))
                eventually(lambda: self.shown() == [
                    ('lineIn', C, 'Moved'), ('quirnMediaClip', B, None), ('quirnPaging', LEADING, None),
                    ('quirnPaging', C, None)])

                self.assertEqual(self.refusal('POST', 'pagingSources', source('quirnMediaClip', B))[0], 409)
                played = [self.in_site(id)[2]['id'] for id in self.rows()]
                for id in self.rows():
                    self.expect(200, 'DELETE', f'pagingSources/{id}')
                self.assertEqual({self.leader.record('sources', id)['class'] for id in played}, {None})

    def test_a_site_that_could_not_be_read_at_the_start_is_caught_up_with_later(self):
        self.site.stop_unit(UNIT)
        self.leader.batch(changes=self.zone_of_others(str(uuid.uuid4()), str(uuid.uuid4()), A), heard=False)
        (self.site.directory / 'vereviz/zuzov-idiz/v2_configuration.json').unlink()
        self.site.start_unit(UNIT)
        eventually(lambda: self.site.log(UNIT).count('could not catch up with the site') == 2)  # before and subscribed
        self.leader.write_file()
        self.leader.set(f'/devices/{A}/niceName', 'Back')
        eventually(lambda: self.shown() == [('quirnPaging', A, None)])

    def test_a_change_that_could_not_be_followed_is_caught_up_with(self):
        selection = self.in_site(self.create('lineIn')['id'])[1]
        self.settle()
        self.leader.fault(how='refuse', path='/v3.0')  # the removal of the zone that is left
        self.leader.batch(changes=[remove(f'/sourceSelections/{selection["id"]}')])
        eventually(lambda: self.shown() == [])

    def test_a_creation_sees_what_changed_while_its_device_was_asked(self):
        selection = self.in_site(self.create('externalRtp', prio=10)['id'])[1]
        self.leader.fault(how='hold', path=A)
        with concurrent.futures.ThreadPoolExecutor() as pool:
            made = pool.submit(self.create, 'lineIn', prio='highest')
            eventually(self.leader.held)
            self.leader.set(f'/sourceSelections/{selection["id"]}/prio', 20)
            self.leader.release()
        self.assertEqual(made.result()['prio'], 21)

    def test_an_input_that_others_take_while_its_device_is_asked_stays_theirs(self):
        moving = self.create('lineIn', B)['id']
        for request in [('POST', 'pagingSources', source('lineIn', A)),
                        ('PATCH', f'pagingSources/{moving}', {'options': {'deviceId': A}})]:
            with self.subTest(request[0]):
                zone, selection = str(uuid.uuid4()), str(uuid.uuid4())
                self.leader.fault(how='hold', path=A)
                with concurrent.futures.ThreadPoolExecutor() as pool:
                    reply = pool.submit(self.refusal, *request)
                    eventually(self.leader.held)
                    self.leader.batch(changes=self.zone_of_others(zone, selection, A, 'HardwareAudioInput0')[1:])
                    self.leader.release()
                self.assertEqual(reply.result()[0], 409)
                self.assertEqual({instance['options']['deviceId']: instance['prio'] for instance in self.instances()},
                                 {A: 4700, B: 4500})
                self.leader.batch(changes=[remove(f'/zones/{zone}')])
                self.settle()

    def test_a_change_that_waited_for_its_turn_sees_what_others_moved_meanwhile(self):
        slow, id = (self.create(kind)['id'] for kind in ('externalRtp', 'lineIn'))
        selection, moved = self.in_site(id)[1], f'{B} HardwareAudioInput0'
        self.settle()
        self.leader.fault(how='hold', path='/v3.0')
        with concurrent.futures.ThreadPoolExecutor() as pool:
            pool.submit(self.api, 'PATCH', f'pagingSources/{slow}', {'niceName': 'Slow'})
            eventually(self.leader.held)
            deleted = pool.submit(self.api, 'DELETE', f'pagingSources/{id}')
            self.leader.batch(changes=[add(f'/sources/{id_of(moved)}/class', 'paging'),
                                       add(f'/sourceSelections/{selection["id"]}/source', link(moved))])
            self.leader.announced()
            self.leader.release()
        self.assertEqual(deleted.result().status, 200)
        self.assertEqual(self.leader.record('sources', id_of(moved))['class'], None)

    def lists(self):
        return [self.api('GET', path).status for path in ('pagingSources', 'siteStatus', 'audioSessions')]

    def test_whatever_others_break_a_source_can_go_or_be_replaced_and_leaves_nothing(self):
        def missing(collection, record):
            return [remove(f'/{collection}/{record["id"]}')]

        broken = {
            'no stream': ('externalRtp', True, lambda zone, selection, played: missing('externalSources', played)),
            'no list': ('quirnPaging', True, lambda zone, *_: missing('destinationConfigs', zone['destinationConfig'])),
            'no reference': ('lineIn', False, lambda zone, *_: [remove(f'/zones/{zone["id"]}/destinationConfig')]),
            'no source yet': ('lineIn', False, lambda zone, selection, _: [
                add(f'/sourceSelections/{selection["id"]}/source', reference(str(uuid.uuid4())))]),
            'an unknown source': ('quirnPaging', False, lambda zone, selection, played: [
                add('/sources/' + id_of('new'), played | {'type': 'HardwareAudioInput1', 'class': None}),
                add(f'/sourceSelections/{selection["id"]}/source', link('new'))]),
        }
        for (name, (kind, is_forgotten, changes)), method in itertools.product(broken.items(), ('PUT', 'DELETE')):
            with self.subTest(name, method=method):
                self.start_afresh()
                before = self.site_picture()
                other, id = self.create('quirnMediaClip', B)['id'], self.create(kind, A)['id']
                self.settle()
                self.leader.batch(changes=changes(*self.in_site(id)))
                self.settle()
                self.assertEqual((id in self.rows(), self.lists()[0]), (not is_forgotten, 200 if is_forgotten else 500))
                if not is_forgotten:
                    self.assertIn(f"Paging source {id} can't be shown: ", self.site.log(UNIT))
                if method == 'PUT':
                    unchanged = self.picture()
                    self.leader.fault(how='refuse', path='/v3.0')
                    self.expect(500, 'PUT', f'pagingSources/{id}', source(kind, A))
                    self.assertEqual(self.picture(), unchanged)
                    self.expect(200, 'PUT', f'pagingSources/{id}', source(kind, A))
                    self.settle()
                    self.assertEqual(self.lists(), [200] * 3)
                for one in other, id:
                    self.api('DELETE', f'pagingSources/{one}')
                self.assertEqual(self.rows(), {})
                after = self.site_picture()
                after['sources'].pop(id_of('new'), None)
                if name == 'no reference':  # from nowhere: only others know what it was for
                    after['destinationConfigs'].popitem()
                self.assertEqual(after, before)

    def test_others_may_rewire_a_zone_in_several_steps(self):
        id = self.create('quirnPaging')['id']
        zone, selection, played = self.in_site(id)
        entries, new = f'/destinationConfigs/{zone["destinationConfig"]["id"]}/sourceSelections', str(uuid.uuid4())
        for changes, status in [([add(entries, [])], 500), ([add(entries, [reference(selection['id'])])], 200),
                                ([add(f'/sourceSelections/{selection["id"]}/source', reference(new))], 500),
                                ([add(f'/sources/{new}', played)], 200)]:
            self.leader.batch(changes=changes)
            self.settle()  # with the removal of something else
            self.assertEqual((self.lists()[0], list(self.rows())), (status, [id]))

        # Nor does it go with another that plays its selection by now.
        other = self.create('externalRtp')['id']
        theirs = f'/destinationConfigs/{self.in_site(other)[0]["destinationConfig"]["id"]}/sourceSelections'
        self.leader.batch(changes=[add(theirs, [reference(selection['id'])]), add(entries, [])])
        self.settle()
        self.expect(200, 'DELETE', f'pagingSources/{other}')
        self.settle()
        self.assertEqual(list(self.rows()), [id])

    def test_two_sources_may_share_what_they_play(self):
        line_in, zone, selection = f'{A} HardwareAudioInput0', str(uuid.uuid4()), str(uuid.uuid4())
        ours = self.create('lineIn', A, 4500, 'Ours')
        self.leader.batch(changes=self.zone_of_others(zone, selection, A, 'HardwareAudioInput0')[1:])
        theirs, = (one for one in self.instances() if one['id'] != ours['id'])
        self.assertEqual((theirs['prio'], theirs['type']), (4700, 'lineIn'))
        self.expect(200, 'PATCH', f'pagingSources/{theirs["id"]}', {'prio': 4800})
        self.assertEqual(self.leader.record('sourceSelections', selection)['prio'], 4800)
        self.expect(200, 'DELETE', f'pagingSources/{theirs["id"]}')
        self.assertEqual(self.instances(), [ours])

        # The same list, and so the same selection; a deletion that fails puts back only what it took.
        shared = self.create('externalRtp', prio=4600)
        config = self.in_site(ours['id'])[0]['destinationConfig']
        self.leader.set(f'/zones/{self.in_site(shared["id"])[0]["id"]}/destinationConfig', config)
        self.settle()
        before = self.picture()
        self.leader.fault(how='timeout', path='/v3.0')
        self.expect(408, 'DELETE', f'pagingSources/{shared["id"]}')
        self.assertEqual(self.picture(), before)
        self.expect(200, 'DELETE', f'pagingSources/{shared["id"]}')
        self.assertEqual(self.instances(), [ours])
        self.assertEqual(self.leader.record('sources', id_of(line_in))['class'], 'paging')

    def test_zones_that_share_a_list_move_together(self):
        before = self.site_picture()
        id, zone = self.create('quirnPaging', A)['id'], str(uuid.uuid4())
        self.leader.batch(changes=[add(f'/zones/{zone}', self.in_site(id)[0] | {'id': zone, 'tags': ['pagingSource']})])
        self.assertEqual(len(self.instances()), 2)
        shared = self.picture()
        self.leader.fault(how='timeout', path='/v3.0')
        self.expect(408, 'PATCH', f'pagingSources/{id}', {'options': {'deviceId': B}})
        self.assertEqual(self.picture(), shared)
        self.expect(200, 'PATCH', f'pagingSources/{id}', {'options': {'deviceId': B}})
        self.assertEqual([instance['options']['deviceId'] for instance in self.instances()], [B, B])
        for one in self.rows():
            self.expect(200, 'DELETE', f'pagingSources/{one}')
        self.assertEqual(self.site_picture(), before)

    def test_what_another_zone_plays_of_a_device_stays_when_the_device_pages(self):
        zone, selection = str(uuid.uuid4()), str(uuid.uuid4())
        *_, config, music, played = self.zone_of_others(zone, selection, A)
        music['value']['tags'] = ['physical']
        self.leader.batch(changes=[config, music, played])
        id = self.create('quirnPaging', B)['id']
        for request in [('PATCH', {'options': {'deviceId': A}}), ('PUT', source('quirnPaging', A)), ('DELETE', None)]:
            self.expect(200, request[0], f'pagingSources/{id}', request[1])
            self.assertEqual(self.leader.record('sourceSelections', selection)['prio'], 4700)

    def test_a_sip_source_that_others_turn_into_a_stream_keeps_its_account_until_it_goes(self):
        stream, id = self.create('externalRtp')['id'], self.create('sipPaging', A, sip=sip(tls()))['id']
        selection, played = self.in_site(id)[1], self.in_site(stream)[2]
        self.leader.set(f'/sourceSelections/{selection["id"]}/source', reference(played['id']))
        self.assertEqual([one['type'] for one in self.instances()], ['externalRtp'] * 2)
        self.expect(200, 'PATCH', f'pagingSources/{id}', {'niceName': 'Stream'})
        self.expect(200, 'DELETE', f'pagingSources/{id}')
        self.assertEqual((self.device(A)['accounts'], self.device(A)['certificates']), ({}, {}))
        self.assertEqual([one['id'] for one in self.instances()], [stream])

    def test_what_a_sip_source_has_on_its_device_goes_along_when_others_move_it(self):
        self.show_sip_sources()
        path = f'pagingSources/{self.create("sipPaging", A, sip=sip(tls()))["id"]}'
        wanted = self.read(path)['options']['sip']
        wanted['sipAccount']['transportMode']['clientCertificate'] = None  # its key can't be read
        self.leader.set(f'/sourceSelections/{self.in_site(path.split("/")[1])[1]["id"]}/source', link(f'{B} SIP'))
        self.settle()
        moved = self.read(path)['options']
        self.assertEqual((moved['deviceId'], moved['sip'] | {'sipOptions': wanted['sipOptions']}), (B, wanted))
        self.assertEqual((self.device(A)['accounts'], self.device(A)['certificates']), ({}, {}))
        self.expect(200, 'PATCH', path, {'options': {'sip': {'sipAccount': {'transportMode': tls('new')}}}})
        self.expect(200, 'DELETE', path)
        self.assertEqual((self.device(B)['accounts'], self.device(B)['certificates']), ({}, {}))

    def test_a_sip_source_that_others_move_to_and_fro_within_one_turn_keeps_its_account(self):
        self.show_sip_sources()
        selection = self.in_site(self.create('sipPaging', A, sip=sip())['id'])[1]['id']
        theirs = self.device(A)['accounts']['desk'] | {'Password': 'theirs'}
        self.leader.load_devices(state={B: {'accounts': {'desk': theirs}}})
        before = [self.device(device)['accounts'] for device in (A, B)]
        self.settle()
        self.leader.batch(heard=False, changes=[add(f'/sourceSelections/{selection}/source', link(f'{B} SIP'))])
        self.leader.fault(how='hold', path=C)
        with concurrent.futures.ThreadPoolExecutor() as pool:
            reply = pool.submit(self.api, 'POST', 'pagingSources', source('lineIn', C))
            eventually(self.leader.held)
            self.leader.set(f'/sourceSelections/{selection}/source', link(f'{A} SIP'))
            self.leader.release()
            self.assertEqual(reply.result().status, 201)
        self.settle()
        self.assertEqual([self.device(device)['accounts'] for device in (A, B)], before)

    def test_a_sip_account_that_cannot_follow_takes_calls_on_one_device_only(self):
        self.show_sip_sources()
        id = self.create('sipPaging', A, sip=sip())['id']
        self.settle()
        self.leader.fault(how='refuse', nth=2, path=B)
        self.leader.set(f'/sourceSelections/{self.in_site(id)[1]["id"]}/source', link(f'{B} SIP'))
        self.settle()
        self.assertEqual([list(self.device(device)['accounts']) for device in (A, B)], [['desk'], []])

    def test_with_a_source_goes_its_own_account_only(self):
        self.show_sip_sources()
        other = self.create('sipPaging', B, sip=sip(tls()))['id']
        away = {'options': {'deviceId': C, 'sip': {'sipAccount': {'transportMode': tls('new')}}}}
        for method, body in ('PATCH', away), ('DELETE', None):
            moved = self.create('sipPaging', A, sip=sip(tls()))['id']
            self.leader.set(f'/sourceSelections/{self.in_site(moved)[1]["id"]}/source', link(f'{B} SIP'))
            self.settle()
            self.expect(200, method, f'pagingSources/{moved}', body)
            self.read(f'pagingSources/{other}')

        # Its zone is gone, as the replacement finds: what is cleaned up after it isn't the new one's.
        self.leader.batch(heard=False, changes=[remove(f'/zones/{self.in_site(other)[0]["id"]}')])
        self.expect(200, 'PUT', f'pagingSources/{other}', source('sipPaging', B, sip=sip(tls('new', []))))
        self.read(f'pagingSources/{other}')
        self.assertEqual(len(self.device(B)['certificates']), 1)

    def test_a_device_without_a_loudspeaker(self):
        self.leader.batch(changes=[remove(f'/sinks/{id_of(f"{device} sink")}') for device in (A, B)])
        path = f'pagingSources/{self.create("quirnPaging")["id"]}'
        self.expect(200, 'PATCH', path, {'options': {'deviceId': B}})
        self.expect(200, 'PUT', path, source('quirnPaging', A))
        self.expect(200, 'DELETE', path)
        self.assertEqual(self.leader.record('sources', id_of(f'{A} QUIRNAudio'))['class'], None)

    def test_a_change_that_meets_one_of_others(self):
        stream = self.in_site(self.create('externalRtp')['id'])[2]['id']
        gone, move = (404, 'Entry not found: pagingSources'), {'options': {'deviceId': B}}
        for method, body, is_removed in ('DELETE', None, True), ('PATCH', move, True), ('PATCH', move, False):
            with self.subTest(method, is_removed=is_removed):
                id = self.create('sipPaging', sip=sip())['id']
                zone, selection, _ = self.in_site(id)
                self.settle()
                self.leader.fault(how='hold', path=A)
                with concurrent.futures.ThreadPoolExecutor() as pool:
                    reply = pool.submit(self.refusal, method, f'pagingSources/{id}', body)
                    eventually(self.leader.held)
                    self.leader.batch(changes=[remove(f'/zones/{zone["id"]}') if is_removed else
                                               add(f'/sourceSelections/{selection["id"]}/source', reference(stream))])
                    self.leader.release()
                meanwhile = 409, f'Paging source {id} was moved by others meanwhile'
                self.assertEqual(reply.result(), gone if is_removed else meanwhile)
                if not is_removed:
                    self.expect(200, 'DELETE', f'pagingSources/{id}')
                eventually(lambda: id not in self.rows() and not self.device(A)['accounts'])

    def test_a_source_that_moved_while_the_service_was_away_and_whose_new_device_left_too(self):
        id, moved = self.create('quirnPaging', A)['id'], id_of(f'{B} QUIRNAudio')
        selection = self.in_site(id)[1]
        self.settle()
        self.site.stop_unit(UNIT)
        self.leader.batch(heard=False, changes=[
            add(f'/sourceSelections/{selection["id"]}/source', reference(moved)), remove(f'/devices/{B}'),
            remove(f'/sources/{moved}')])
        self.start()
        eventually(lambda: not self.rows())

    def test_devices_come_and_go(self):
        device = self.leader.record('devices', A) | {'id': str(uuid.uuid4())}
        with self.listen() as client:
            client.next()
            self.leader.batch(changes=[add(f'/devices/{device["id"]}', device)])
            entry, = self.heard(client)
            self.assertEqual((entry['op'], entry['value']['pagingSourceAvailability']['lineIn']), ('add', False))
            self.leader.announce(op='add', path='/schedulableSourceSelections/any', value={
                'type': 't', 'tags': [], 'id': A, 'sourceSelection': link(f'{LEADING} QUIRNAudio selection')})
            path = f'pagingSourceAvailabilities/{LEADING}/intermediaryDeviceSuitability'
            self.assertIn({'op': 'replace', 'path': path, 'value': 'notRecommended'}, self.heard(client))

    def test_a_source_whose_device_leaves_the_site(self):
        for gone, away, forgotten in [(['devices', 'sources'], False, True), (['sources', 'devices'], False, True),
                                      (['devices', 'sources'], True, True), (['devices'], False, False),
                                      (['sources'], False, False)]:
            with self.subTest(gone=gone, away=away):
                self.start_afresh()
                other, id = self.create('lineIn', B)['id'], self.create('sipPaging', sip=sip(tls()))['id']
                zone, selection, played = self.in_site(id)
                if away:
                    self.site.stop_unit(UNIT)
                for collection in gone:
                    record = A if collection == 'devices' else played['id']
                    self.leader.batch(changes=[remove(f'/{collection}/{record}')])
                    if not away:
                        self.settle()
                self.leader.announced()
                self.start()
                if not forgotten:
                    self.expect(200, 'DELETE', f'pagingSources/{id}')
                eventually(lambda: list(self.rows()) == [other] and self.retained(id) == [])
                self.assertEqual([instance['id'] for instance in self.instances()], [other])
                left = {record['id'] for records in self.leader.site().values() for record in records}
                self.assertFalse(left & {zone['id'], zone['destinationConfig']['id'], selection['id']})
                if 'devices' not in gone:
                    self.assertEqual((self.device(A)['accounts'], self.device(A)['certificates']), ({}, {}))

    def test_the_active_state_is_told_again_after_the_broker_was_away(self):
        id = self.create('lineIn')['id']
        self.settle()
        file = self.site.directory / 'vereviz/zuzov-idiz/v2_configuration.json'
        content, played = json.loads(file.read_text()), self.in_site(id)[2]
        next(one for one in content['public']['sources'] if one['id'] == played['id'])['status'] = {'active': True}
        with self.listen() as client:
            client.next()
            self.site.stop_unit('mosquitto-zuzov-idiz.service')
            file.write_text(json.dumps(content))
            self.site.start_unit('mosquitto-zuzov-idiz.service')
            while (entry := client.next()['params']['body'][0])['path'] != 'pagingSources':
                pass
        self.assertTrue(entry['value']['instances'][0]['active'])
        eventually(lambda: self.retained(id) == [{'active': True}])

    def test_the_active_state_is_retained_until_the_deletion(self):
        id = self.create('lineIn')['id']
        with self.listen() as client:
            client.next()
            self.leader.set(f'/sources/{self.in_site(id)[2]["id"]}/status', {'active': True, 'inputEnabled': False})
            self.assertEqual({entry['path'].split(id)[1]: entry['value'] for entry in self.heard(client)},
                             {'/active': True, '/options/inputEnabled': False})
        eventually(lambda: self.retained(id) == [{'active': True}])
        self.expect(200, 'DELETE', f'pagingSources/{id}')
        eventually(lambda: self.retained(id) == [])


class Listening(Sources):
    def test_who_connects_during_a_change_ends_up_with_the_truth(self):
        path = f'pagingSources/{self.create("quirnPaging", name="Old")["id"]}'
        self.settle()
        for undone, name in (True, 'Old'), (False, 'New'):
            with self.subTest(undone=undone), concurrent.futures.ThreadPoolExecutor() as pool:
                self.leader.fault(how='hold', path='/v3.0')
                pool.submit(self.api, 'PATCH', path, {'niceName': 'New'})
                eventually(self.leader.held)
                with self.listen() as client:
                    seen, = (entry['value']['instances'] for entry in client.next()['params']['body']
                             if entry['path'] == 'pagingSources')
                    self.assertEqual(seen[0]['niceName'], 'New')
                    self.leader.release(timeout=undone)
                    told = eventually(lambda: [entry['value'] for entry in client.next()['params']['body']
                                               if entry['path'] == 'pagingSources'])
                    self.assertEqual(told[0]['instances'][0]['niceName'], name)


class Destroyed(Sources):
    def test_accounts_and_certificates_leave_the_devices(self):
        self.create('sipTalkback', A, sip=sip(tls()))
        self.create('sipPaging', B, sip=sip(tls()))
        self.leader.fault(how='refuse', path=A, count=100)
        self.site.settings_file.unlink()
        eventually(lambda: 'Paging source cleanup complete.' in self.site.log(UNIT))
        self.assertIn(f'Sip account desk could not be removed on device {A}', self.site.log(UNIT))
        self.assertEqual((self.device(B)['accounts'], self.device(B)['certificates']), ({}, {}))


if __name__ == '__main__':
    main()
