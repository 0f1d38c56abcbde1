"""The scheduler: a schedule put over the API reaches its service through the broker, whatever was killed before."""

import contextlib
import datetime
import os
import time
import unittest

from harness import EXTERNAL_BROKER, SiteTest, eventually, main

TARGET = {'service': 'trackvault', 'schedulableInstance': 'mainMusicPlayer'}
CAPABILITIES = {'schedulableInstances': {'mainMusicPlayer': {}}, 'triggerActions': {'gong': {}},
                'intervalStates': {
                    'music': {'niceName': None, 'type': 'library', 'belongsTo': 'mainMusicPlayer', 'owner': 'shop'}}}


def schedule(activity, event):
    return {'niceName': activity, 'owner': 'shop', 'enabled': True, 'applyTo': [TARGET], 'entries': {
        'entry': {'activityIds': [activity], 'defaultIndex': 0, 'events': {'AbsoluteEvents': {'event': event}}}}}


class Scheduler(SiteTest):
    site_options = {'programs': ['cuecaster.socket', 'cuecaster.service']}

    def setUp(self):
        self.topics = f'site/{self.site.id}/scheduling'
        self.site.publish(f'{self.topics}/trackvault/capabilities', CAPABILITIES, retain=True)

    def put(self, name, *schedule_of):
        self.site.expect('cuecaster', 'PUT', f'/configuration/schedules/{name}', schedule(*schedule_of))

    def expect_trigger(self, messages):
        """Puts a trigger two seconds ahead. It is never early; a busy machine may make it late, but not every time."""
        for _ in range(10):
            due = datetime.datetime.now().replace(microsecond=0) + datetime.timedelta(seconds=2)
            self.put('gong', 'gong', {'Trigger': {'at': due.time().isoformat()}})
            if time.time() >= due.timestamp():  # it may have come too late to count
                with contextlib.suppress(AssertionError):
                    messages.next(timeout=3)
                continue
            topic, payload = messages.next()
            late = time.time() - due.timestamp()
            self.assertEqual((topic, payload), (f'{self.topics}/trackvault/trigger', {
                'action': 'gong', 'instance': 'mainMusicPlayer', 'scheduleId': 'gong', 'scheduleEntryId': 'entry'}))
            self.assertGreaterEqual(late, 0)
            if late < 1:
                return
        self.fail('No trigger came in its second.')

    def test_triggers_arrive_in_their_second(self):
        with self.site.subscribe(f'{self.topics}/trackvault/trigger') as triggers:
            self.expect_trigger(triggers)
            self.site.restart_broker(keep_store=False)
            self.expect_trigger(triggers)

    def test_state_outlives_broker_and_scheduler(self):
        self.put('day', 'music', {'Interval': {'start': '00:00', 'end': '23:59:59'}})
        on = {'mainMusicPlayer': {'music': {'scheduleId': 'day', 'scheduleEntryId': 'entry'}}}
        for harm in [lambda: None, lambda: self.site.restart_broker(keep_store=False),
                     lambda: self.site.kill('cuecaster.service')]:
            harm()
            with self.site.subscribe(f'{self.topics}/trackvault/state') as states:
                self.assertEqual(states.next()[1], on)
        self.site.expect('cuecaster', 'DELETE', '/configuration/schedules/day')
        with self.site.subscribe(f'{self.topics}/trackvault/state') as states:
            self.assertEqual(states.next()[1], {'mainMusicPlayer': {}})

    def test_configuration_can_be_read_again(self):
        """The file holds it deeper than the request did, and readers refuse what nests too deep."""
        def put(levels):
            classification = '{"not":' * levels + '{"any":[]}' + '}' * levels
            return self.site.http('cuecaster', 'PUT', '/configuration/dateClassifications/deep', classification).status
        self.assertEqual((put(122), put(123)), (200, 400))
        self.site.stop_unit('cuecaster.service')
        self.site.expect('cuecaster', 'DELETE', '/configuration/dateClassifications/deep')

    def test_report_may_be_read_in_part(self):
        self.addCleanup(self.site.expect, 'cuecaster', 'DELETE', '/configuration/schedules/long')
        self.put('long', 'long' * 2000, {'Interval': {'start': '00:00', 'end': '23:59:59'}})
        eventually(lambda: len(self.site.run('cuecaster', '-S')[1]) > 8000)
        self.assertEqual(self.site.run('sh', '-c', 'cuecaster -S > /dev/full'), (0, ''))

    def test_client_is_told_of_changes(self):
        with self.site.websocket('cuecaster', '/ws') as client:
            self.assertEqual([part['params']['path'].split('/')[0] for part in client.next()],
                             ['configuration', 'capabilities', 'time', 'state'])
            client.send({'jsonrpc': '2.0', 'id': 1, 'method': 'set', 'params': {
                'path': 'configuration/schedules/night', 'body': schedule('music', {'Trigger': {'at': '03:00'}})}})
            self.assertEqual(client.next()[0]['params']['path'], 'configuration/schedules/night')
            self.assertEqual(client.next(), {'jsonrpc': '2.0', 'id': 1, 'result': {'status': 'ok'}})

    def test_center_sends_music_over_the_external_broker(self):
        site = f'site/{self.site.id}'
        with self.site.subscribe(f'{site}/event/scheduler/configuration', f'{site}/error/settings',
                                 broker=EXTERNAL_BROKER) as events:
            self.assertEqual(events.next()[1]['version'], '6')
            self.site.expect('cuecaster', 'PUT', '/configuration/allowApiCallsOverExternalMqtt', True)
            self.assertTrue(events.next()[1]['message']['allowApiCallsOverExternalMqtt'])
            self.site.publish(f'{site}/settings/center-schedule', {'sequenceNumber': 7}, broker=EXTERNAL_BROKER)
            self.assertEqual(events.next()[1]['message']['cloudSchedulesSequenceNumber'], 7)
            self.site.publish(f'{site}/settings/center-schedule', 'nonsense', broker=EXTERNAL_BROKER)
            topic, report = events.next()
            self.assertEqual(topic, f'{site}/error/settings')
            self.assertIn('Received malformed external MQTT message: ', report['error'])

    @unittest.skipIf('sanitize' in os.environ.get('SITE_BUILD', ''), 'a sanitizer keeps what is given back')
    def test_memory_of_a_change_by_the_center_goes_back(self):
        def has_little():
            _, status = self.site.run('cat', f'/proc/{self.site.state("cuecaster.service")["pid"]}/status')
            return int(status.split('VmRSS:')[1].split()[0]) < 25_000

        site = f'site/{self.site.id}'
        hours = {str(hour): {'Interval': {'start': f'{hour:02}:00', 'end': f'{hour:02}:59'}} for hour in range(24)}
        plan = schedule('music', {}) | {'enabled': False}
        plan['entries']['entry']['events']['AbsoluteEvents'] = hours
        self.addCleanup(self.site.expect, 'cuecaster', 'PUT', '/configuration/schedules', {})
        self.site.expect('cuecaster', 'PUT', '/configuration/schedules', {str(number): plan for number in range(1000)})
        self.site.expect('cuecaster', 'PUT', '/configuration/allowApiCallsOverExternalMqtt', True)
        eventually(has_little)
        with self.site.subscribe(f'{site}/event/scheduler/configuration', broker=EXTERNAL_BROKER) as events:
            events.next()
            self.site.publish(f'{site}/settings/center-schedule', {'sequenceNumber': 8}, broker=EXTERNAL_BROKER)
            events.next()
        eventually(has_little)


class DestroyedSite(SiteTest):
    site_options = {'programs': ['cuecaster.socket', 'cuecaster.service']}

    def test_nothing_is_left(self):
        self.site.expect('cuecaster', 'PUT', '/configuration/schedules/gong',
                         schedule('gong', {'Trigger': {'at': '12:00'}}))
        folder = self.site.directory / 'vereviz/cuecaster'
        half = folder / '.atomicwriteAbc123/tmpfile.tmp'  # of a killed writer
        half.parent.mkdir()
        half.write_text('{')
        self.site.settings_file.unlink()
        eventually(lambda: self.site.state('cuecaster.service')['state'] == 'inactive')
        self.assertEqual(list(folder.iterdir()), [])


if __name__ == '__main__':
    main()
