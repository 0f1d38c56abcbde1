"""The configuration that a site begins with: devices, physical zones, and one calibration zone above them all.

Every id follows from a name, so that a test or a README can know it: id_of('device 0') is the leader, and
id_of('zone 1 music') the volume controller of the second zone. As a program: new_site.py DEVICES ZONES prints a file.
"""

import json
import sys
import uuid

from configuration import COLLECTIONS, reference

ROOMS = ['Entrance', 'Café', 'Shop floor', 'Warehouse']
# The configs whose zones say where announcements and advertisements are heard.
FIXED_CONFIGS = {'Announcements': '1b5f094c-d64e-5475-b308-19bf6a98ebde',
                 'Advertisements': '024acb6d-6158-58ef-8f2b-61be5622167b'}
# A device's own sources, with the priority at which its own loudspeaker plays them.
LOCAL_PRIOS = {'HardwareAudioInput0': None, 'QUIRNMediaClip': 4001, 'QUIRNAudio': 4002, 'SIP': 4000}


def id_of(name):
    return str(uuid.uuid5(uuid.NAMESPACE_OID, name))


def link(name):
    return reference(id_of(name))


def source(site_id, device_id, kind):
    """The source, and its selection for the device's own sink where it has one."""
    record = {'type': kind, 'tags': [], 'enabled': True, 'fullDuplex': False, 'id': id_of(f'{device_id} {kind}'),
              'site': reference(site_id), 'device': reference(device_id), 'registeredName': kind, 'port': 5004,
              'status': {'active': False, 'inputEnabled': True}}
    if kind == 'HardwareAudioInput0':
        record['activationSettings'] = {'actionActivated': False}
    selection = {'type': 'sourceSelection', 'id': id_of(f'{device_id} {kind} selection'),
                 'source': reference(record['id']), 'prio': LOCAL_PRIOS[kind], 'enabled': True}
    return record, selection if LOCAL_PRIOS[kind] else None


class Builder:
    def __init__(self, site_id):
        self.site_id, self.public = site_id, {name: [] for name in COLLECTIONS}

    def add(self, collection, **record):
        self.public[collection].append(record)
        return reference(record['id'])

    def config(self, id, selections=(), class_settings=()):
        return self.add('destinationConfigs', type='destinationConfig', id=id, enabled=True,
                        sourceSelections=list(selections), classSettings=list(class_settings))

    def class_setting(self, owner, content, **more):
        return self.add('classSettings', type='classSetting', id=id_of(f'{owner} {content}'), gainOffset=-30.0,
                        mute=False, **{'class': content}, **more)

    def zone(self, name, nice_name, tags, config, zones=(), devices=()):
        return self.add('zones', type='zone', tags=tags, niceName=nice_name, id=id_of(name),
                        site=reference(self.site_id), childZones=list(zones), childSinks=[],
                        childDevices=list(devices), destinationConfig=config)

    def device(self, number, nice_name):
        id, serial = id_of(f'device {number}'), f'02000000{number:04X}'
        self.add('devices', id=id, niceName=nice_name, status={
            'site': reference(self.site_id), 'connectionState': 'online', 'compatibilityStatus': 'normal',
            'ipAddress': f'10.0.{number // 250}.{number % 250 + 1}', 'hostName': f'speaker-{number}', 'mac': serial,
            'firmwareVersion': '12.1.0', 'product': 'Loudspeaker', 'serialNumber': serial, 'soc': 'arm64',
            'storageCapabilities': [{'id': 'SD_DISK', 'name': 'SD card', 'present': False}]})
        selections = []
        for kind in 'HardwareAudioInput0', 'QUIRNMediaClip', 'QUIRNAudio':
            record, selection = source(self.site_id, id, kind)
            self.add('sources', **record)
            selections += [self.add('sourceSelections', **selection)] if selection else []
        self.add('sinks', type='sink', id=id_of(f'{id} sink'), device=reference(id), site=reference(self.site_id),
                 outputGain='0', destinationConfig=self.config(id_of(f'{id} sink config'), selections))
        return reference(id)


def new_site(site_id, devices=4, zones=3, device_name='Speaker {}'):
    """The content of the file. Devices are dealt out to the zones in turn; every volume is at half."""
    site = Builder(site_id)
    site.add('sites', type='site', id=site_id, niceName='Sample site', verifyTlsCertificates=True, srtpEnabled=False,
             allowAPICallsOverExternalMQTT=False, leader=link('device 0'), leaderAddress='10.0.0.1',
             leaderSerialNumber='020000000000', apiVersion='3.0')
    members = [site.device(number, device_name.format(number)) for number in range(devices)]
    physical = []
    for number in range(zones):
        name = f'zone {number}'
        config = site.config(id_of(f'{name} config'), class_settings=[site.class_setting(name, 'music')])
        nice_name = ROOMS[number] if number < len(ROOMS) else f'Zone {number}'
        physical.append(site.zone(name, nice_name, ['physical'], config, devices=members[number::zones]))
    settings = [site.class_setting('calibration', 'music', maxVolume=0.0)] + [
        site.class_setting('calibration', content)
        for content in ('advertisements', 'announcements', 'paging', 'localSources')]
    config = site.config(id_of('calibration config'), class_settings=settings)
    site.zone('calibration', 'Whole site', ['calibration'], config, physical)
    for name, id in FIXED_CONFIGS.items():
        site.zone(name, name, [], site.config(id), physical)
    return {'public': site.public}


if __name__ == '__main__':
    print(json.dumps(new_site(id_of('site'), *map(int, sys.argv[1:])), ensure_ascii=False, separators=(',', ':')))
