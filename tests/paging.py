"""What the tests of paging sources share: bodies, certificates, and pictures of site, devices and rows."""

import asyncio
import contextlib
import functools
import sqlite3
import subprocess
import uuid

from edge import UNIT, EdgeTest, id_of
from harness import eventually

import devices  # the leader's, whose folder edge.py has made known
import new_site

A, B, C = (id_of(f'device {number}') for number in (1, 2, 3))
LEADING = id_of('device 0')
EVERYWHERE = {'physicalZones': [id_of('zone 0'), id_of('zone 2')], 'devices': [A]}
SECRET = 'hush-hush'  # in every password


@functools.cache
def certificate(name):
    """{"certificate", "key"}"""
    command = ['openssl', 'req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256', '-nodes', '-keyout',
               '-', '-subj', f'/CN={name}']
    key, begin, rest = subprocess.run(command, check=True, capture_output=True,
                                      text=True).stdout.partition('-----BEGIN CERTIFICATE')
    return {'certificate': begin + rest, 'key': key}


def tls(client='client', authorities=('one', 'two')):
    transport = {'type': 'tls', 'clientCertificate': certificate(client), 'sipsEnabled': True,
                 'mediaEncryptionEnabled': True}
    if authorities is not None:
        transport['serverCaCertificates'] = [certificate(name)['certificate'] for name in authorities]
    return transport


def account(transport=None, **more):
    return {'userId': 'desk', 'password': SECRET, 'registrarUrl': 'pbx.example', 'domainUrl': 'example',
            'sipProxies': [{'server': 'proxy.example', 'username': 'p', 'password': f'{SECRET} proxy'}],
            'transportMode': transport or {'type': 'udp'}, **more}


def sip(transport=None, **options):
    turn = [{'server': 'turn.example', 'username': 't', 'password': f'{SECRET} turn'}]
    return {'sipAccount': account(transport, type='Registered'),
            'sipOptions': {'maxCallDuration': 90, 'audioCodecs': ['G722'], 'turnServers': turn, **options}}


def source(kind, device=A, prio=4500, name=None, **options):
    if kind != 'externalRtp':
        options['deviceId'] = device
    return {'type': kind, 'prio': prio, 'niceName': name, 'options': options}


def without_nulls(record):
    return {key: value for key, value in record.items() if value is not None}


class PagingTest(EdgeTest):
    """Each test begins with a site of four devices and no paging source."""

    def setUp(self):
        self.start_afresh()

    def start_afresh(self):
        self.leader.release()
        self.leader.sip_delay(seconds=0)
        for id in self.rows():
            self.expect(200, 'DELETE', f'pagingSources/{id}')
        self.leader.new_site()
        self.leader.load_devices(state={id: devices.NEW_DEVICE for id in (LEADING, A, B, C)})
        self.expect(200, 'PATCH', 'pagingSources', {'defaultSoundProfile': 'speechClarity', 'defaultLatency': 'low'})

    def create(self, *what, **more):
        return self.expect(201, 'POST', 'pagingSources', source(*what, **more))

    def refusal(self, *request):
        reply = self.api(*request)
        return reply.status, reply.json().get('message')

    def query(self, file, sql):
        with contextlib.closing(sqlite3.connect(f'file:{self.folder / file}?mode=ro', uri=True)) as db:
            return db.execute(sql).fetchall()

    def rows(self):
        return {str(uuid.UUID(bytes=id)): blob for id, blob in self.query('db.sqlite', 'SELECT * FROM pagingSources')}

    def device(self, id):
        return self.leader.devices().get(id, devices.NEW_DEVICE)

    def show_sip_sources(self):
        """As if SIP had been on once, which a device doesn't forget."""
        for device in A, B, C:
            record, selection = new_site.source(self.site.id, device, 'SIP')
            self.leader.batch(changes=[
                {'op': 'add', 'path': f'/sources/{record["id"]}', 'value': record},
                {'op': 'add', 'path': f'/sourceSelections/{selection["id"]}', 'value': selection},
                {'op': 'add', 'path': f'/destinationConfigs/{id_of(f"{device} sink config")}/sourceSelections/-',
                 'value': new_site.reference(selection['id'])}])

    def site_picture(self):
        """Without what no rollback brings back: the order of the records, and the ids of devices' own selections."""
        site = {name: {record['id']: without_nulls(record) for record in records}
                for name, records in self.leader.site().items()}
        for sink in site['sinks'].values():
            config = site['destinationConfigs'][sink['destinationConfig']['id']]
            own = [site['sourceSelections'].pop(selection['id']) for selection in config['sourceSelections']]
            config['sourceSelections'] = sorted((selection['source']['id'], selection['prio']) for selection in own)
        return site

    def picture(self):
        """All that a failed change must leave as it was; the duplex mode is never read, and so not restored."""
        states = {id: devices.NEW_DEVICE for id in (LEADING, A, B, C)} | self.leader.devices()
        return {'site': self.site_picture(), 'rows': self.rows(),
                'devices': {id: state | {'parameters': state['parameters'] | {'Audio.DuplexMode': None}}
                            for id, state in states.items()},
                'defaults': self.query('db.sqlite', 'SELECT * FROM zoa_dezu_collections'),
                'checkpoints': self.query('transactions.sqlite', 'SELECT id FROM transactions')}

    def heard(self, client):
        """The entries that a listener gets until the service has dealt with all that the leader has announced."""
        mark, entries = str(uuid.uuid4()), []
        for _ in range(20):  # again for a service that has only just started, and had not subscribed yet
            self.leader.announce(op='remove', path=f'/devices/{mark}')
            with contextlib.suppress(asyncio.TimeoutError):
                while not (news := client.next(1)['params']['body'])[0]['path'].endswith(mark):
                    entries += [entry for entry in news
                                if entry['op'] != 'remove' or not entry['path'].startswith('pagingSourceAvail')]
                return entries
        raise AssertionError('The service does not follow the site.')

    def settle(self):
        with self.listen() as client:
            self.heard(client)

    def kill(self):
        pid = self.site.state(UNIT)['pid']
        self.site.kill(UNIT)
        eventually(lambda: self.site.state(UNIT)['pid'] != pid)
        self.site.stop_unit(UNIT)  # or the next start would wait for the unit's pause

    def start(self):
        """Until the end of the replay, for which every change has to wait."""
        self.site.start_unit(UNIT)
        self.expect(404, 'DELETE', f'pagingSources/{uuid.uuid4()}')
