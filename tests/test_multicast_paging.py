"""castwarden between an operator, the routing service and the SIP service."""

import json
import signal
import stat

from harness import SiteTest, eventually, main

UNIT, KEY = 'castwarden.service', '0123456789' * 6


class PagingTest(SiteTest):
    site_options = {'programs': [UNIT]}

    def call(self, method, path='', data=None):
        code, output = self.site.run('busctl', '--json=short', 'call', 'com.dizo.CastWarden', '/com/dizo/CastWarden',
                                     'com.dizo.DeviceConfig1', method, 'ssss', '', '', path, json.dumps({'data': data}))
        self.assertEqual(code, 0, output)
        success, response = json.loads(output)['data']
        self.assertEqual(success, 'code' not in json.loads(response))
        return json.loads(response)

    def add(self, label, port, **more):
        return self.call('Add', data={'label': label, 'ipAddress': '239.1.2.3', 'port': port, **more})

    def desk(self, method='state', *arguments):
        return self.site.service('mix_desk', method, *arguments)

    @property
    def file(self):
        return self.site.directory / 'vereviz/castwarden/CastWardenConfig.json'

    def ranked(self):
        """The labels, or ids, by prio: the same in the reply, in the file and at the routing service."""
        shown, stored = (sorted(sources, key=lambda source: source['prio']) for sources in
                         (self.call('Get', 'sources')['data'], json.loads(self.file.read_text())['sources']))
        self.assertEqual([source.get('label') for source in shown], [source.get('label') for source in stored])
        self.assertEqual(self.desk()['received']['Prio'], [source['id'] for source in stored])
        return [source.get('label', source['id']) for source in shown]

    def events(self, kind):
        lines = (line.split() for line in (self.site.directory / 'run/eventpost/events').read_text().splitlines())
        return [(words[2].split('=')[1], words[3].split('=')[1]) for words in lines if words[1] == kind]


class Changes(PagingTest):
    def test_list_is_the_same_everywhere_whatever_fails(self):
        self.site.fault('RecvSet', error='Broken.', times=1)
        self.assertEqual(self.call('Set', 'enabled', True)['code'], 0)
        self.assertEqual(self.desk()['owner'], '')
        self.call('Set', 'enabled', True)
        self.assertEqual(self.desk()['owner'], 'castwarden')
        hall = self.add('Hall', 6000, srtpKey=KEY)['data']['id']
        self.add('Yard\ufffe', 6002, prio=1)  # JSON takes this character, the bus doesn't
        self.assertEqual(self.ranked(), ['Yard\ufffe', 'Hall'])
        self.assertEqual(stat.S_IMODE(self.file.stat().st_mode), 0o600)

        self.site.fault('RecvSet', reply='{"error": "No."}', times=1)
        self.assertEqual(self.add('Lost', 6004), {'code': 0, 'message': ''})
        self.site.fault('RemoveOwnership', error='Broken.', times=1)
        self.assertEqual(self.call('Set', 'enabled', False)['message'], 'Failed to disable castwarden')
        # In two steps, which keep the other flags: only the machine's root may drop the "nosuid" of its /tmp.
        read_only = 'mount --bind $0 $0 && mount -o remount,bind,ro $0'
        self.assertEqual(self.site.run('sh', '-c', read_only, '/etc/vereviz/castwarden'), (0, ''))
        self.assertEqual(self.call('Set', 'enabled', False)['code'], 0)
        self.assertEqual(self.call('Remove', f"sources['{hall}']")['code'], 0)
        self.site.stop_unit(UNIT)
        self.assertTrue(self.call('Get', 'enabled')['data'])
        self.site.run('umount', '/etc/vereviz/castwarden')
        self.assertEqual((self.ranked(), self.desk()['owner']), (['Yard\ufffe', 'Hall'], 'castwarden'))

        # A call starts it, and a routing service that is late is waited for.
        self.site.stop_unit(UNIT)
        self.assertEqual(self.desk()['owner'], '')
        self.assertTrue(self.call('Get', 'enabled')['data'])
        self.desk('leave')
        self.site.kill(UNIT)
        eventually(lambda: 'castwarden.service: ended with 1' in self.site.log('site'))
        pushes = len(self.site.calls('RecvSet'))
        self.desk('come_back')
        eventually(lambda: len(self.site.calls('RecvSet')) > pushes)
        self.assertEqual(self.desk()['received']['Sources'][hall]['SRTP'], {'SRTPKey': KEY})
        self.assertNotIn(KEY, self.site.log(UNIT) + str(self.call('Get')))


class Streams(PagingTest):
    def test_streams_come_play_and_go(self):
        self.desk('create_stream', 'SIP-0')
        self.call('Set', 'enabled', True)
        self.site.fault('SendGet', reply='{"error": "Not now."}', times=1)
        self.desk('create_stream', 'QUIRNSiren-0')
        eventually(lambda: 'Failed to get netsend configuration' in self.site.log(UNIT))
        self.desk('create_stream', 'Other')
        eventually(lambda: list(self.desk()['sent']) == ['SIP-0', 'QUIRNSiren-0'])
        self.assertEqual(self.ranked(), ['SIP', 'QUIRNSiren'])

        forged = json.dumps({'localhw_0': {'SIP-0': {'Status': 'STREAM_STATE_PLAYING', 'Activeness': ''}}})
        self.site.run('dbus-send', '--system', '--type=signal', '--dest=com.dizo.CastWarden', '/com/dizo/MixDesk',
                      'com.dizo.MixDesk.Netrecv.StatusUpdate', f'string:{forged}')
        for status in 'PLAYING', 'PLAYING', 'PAUSED', 'IDLE':
            self.desk('set_status', 'QUIRNSiren-0', status)
        states = [('QUIRNSiren', state) for state in ('Active', 'Muted', 'Inactive')]
        eventually(lambda: self.events('event') == states)
        report = self.site.run('castwarden-serverreport')[1].splitlines()
        self.assertEqual([line.rpartition(' | ')[0] for line in report[3:]], [
            f'SrcID: QUIRNSiren | Prio: 2 of 2 | State: {change}'
            for change in ('Muted->Inactive', 'Active->Muted', 'Inactive->Active')])

        # A SIP service that hangs holds nothing up.
        self.site.fault('SetBusy', delay=60)
        self.desk('set_status', 'SIP-0', 'PAUSED')
        eventually(lambda: self.site.calls('SetBusy'))
        self.desk('remove_stream', 'SIP-0')
        eventually(lambda: self.events('withdraw') == [('SIP', 'Inactive')])
        self.assertEqual((self.ranked(), self.site.calls('SetAvailable')), (['QUIRNSiren'], []))
        self.desk('create_stream', 'SIP-1')
        eventually(lambda: len(self.events('declare')) == 3)
        self.assertEqual(self.ranked(), ['SIP', 'QUIRNSiren'])
        self.desk('set_status', 'SIP-1', 'PAUSED')
        eventually(lambda: len(self.site.calls('SetBusy')) == 2)
        self.site.stop_unit(UNIT)
        eventually(lambda: self.site.calls('SetAvailable'))


class Disabled(PagingTest):
    def test_what_happened_meanwhile_counts_once_it_is_enabled_again(self):
        self.desk('create_stream', 'SIP-0')
        self.call('Set', 'enabled', True)
        self.desk('set_status', 'SIP-0', 'PAUSED')
        eventually(lambda: self.site.calls('SetBusy'))
        self.call('Set', 'enabled', False)
        self.desk('set_status', 'SIP-0', 'IDLE')
        self.call('Get')
        self.assertEqual(self.events('event'), [('SIP', 'Muted')])
        self.call('Set', 'enabled', True)
        self.assertEqual(self.events('event'), [('SIP', 'Muted'), ('SIP', 'Inactive')])
        eventually(lambda: self.site.calls('SetAvailable'))


class Restarted(PagingTest):
    def test_a_new_routing_service_is_told_everything(self):
        self.desk('create_stream', 'SIP-3')
        self.call('Set', 'enabled', True)
        music = self.add('Music', 6000)['data']['id']
        self.desk('restart')
        eventually(lambda: music in self.desk()['received']['Sources'])
        self.desk('create_stream', 'SIP-0')  # it numbers them anew
        eventually(lambda: self.desk()['received']['Prio'] == ['SIP-0', music])
        self.assertEqual((list(self.desk()['sent']), self.desk()['owner']), (['SIP-0'], 'castwarden'))
        self.site.fault('SendGet', reply=json.dumps(self.desk()['sent']), times=1)  # the next comes right after it
        self.desk('create_stream', 'QUIRNAudio-0')
        eventually(lambda: self.desk()['sent'].get('QUIRNAudio-0', {}).get('Sinks'))

        # One that has ended when it is announced doesn't come back.
        self.site.kill(UNIT, signal.SIGSTOP)
        for step in 'create_stream', 'remove_stream':
            self.desk(step, 'SIP-1')
        self.site.kill(UNIT, signal.SIGCONT)
        eventually(lambda: 'SIP-1' in self.desk()['sent'])
        self.desk('create_stream', 'QUIRNSiren-0')
        eventually(lambda: list(self.desk()['sent']) == ['SIP-0', 'QUIRNAudio-0', 'QUIRNSiren-0'])
        self.call('Set', 'enabled', False)

    def test_it_is_switched_off_when_another_owns_the_routing_service(self):
        self.call('Set', 'enabled', True)
        self.site.stop_unit(UNIT)
        self.assertEqual(self.site.run('busctl', 'call', 'com.dizo.MixDesk', '/com/dizo/MixDesk', 'com.dizo.MixDesk',
                                       'TakeOwnership', 's', '{}')[0], 0)
        self.assertEqual(self.call('Set', 'enabled', False), {'status': 'success'})
        self.assertEqual(self.call('Set', 'enabled', True)['message'], 'Failed to enable castwarden')
        self.assertEqual(self.desk()['owner'], 'zuzov-idiz')


if __name__ == '__main__':
    main()
