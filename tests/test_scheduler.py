"""The scheduler's main road: a schedule put over the API reaches its service through the broker, whatever was killed before."""

import datetime
import time

from harness import LOCAL_BROKER, SiteTest, main

TARGET = {'service': 'trackvault', 'schedulableInstance': 'mainMusicPlayer'}
CAPABILITIES = {'schedulableInstances': {'mainMusicPlayer': {}}, 'triggerActions': {'gong': {}},
                'intervalStates': {'music': {'niceName': None, 'type': 'library', 'belongsTo': 'mainMusicPlayer', 'owner': 'shop'}}}


def schedule(activity, event):
    return {'niceName': activity, 'owner': 'shop', 'enabled': True, 'applyTo': [TARGET], 'entries': {
        'entry': {'activityIds': [activity], 'defaultIndex': 0, 'events': {'AbsoluteEvents': {'event': event}}}}}


class Scheduler(SiteTest):
    site_options = {'programs': ['cuecaster.socket', 'cuecaster.service'], 'environment': {'POSTWIRE_BROKER_FILE': '/run/site/external'}}

    def setUp(self):
        self.topics = f'site/{self.site.id}/scheduling'
        self.site.publish(f'{self.topics}/trackvault/capabilities', CAPABILITIES, retain=True)

    def put(self, name, *schedule_of):
        self.site.expect('cuecaster', 'PUT', f'/configuration/schedules/{name}', schedule(*schedule_of))

    def expect_trigger(self, messages):
        """Puts a trigger two seconds ahead, and measures how late it is."""
        due = datetime.datetime.now().replace(microsecond=0) + datetime.timedelta(seconds=2)
        self.put('gong', 'gong', {'Trigger': {'at': due.time().isoformat()}})
        topic, payload = messages.next()
        late = time.time() - due.timestamp()
        self.assertEqual((topic, payload), (f'{self.topics}/trackvault/trigger', {
            'action': 'gong', 'instance': 'mainMusicPlayer', 'scheduleId': 'gong', 'scheduleEntryId': 'entry'}))
        self.assertTrue(0 <= late < 1, late)

    def test_triggers_arrive_in_their_second(self):
        with self.site.subscribe(f'{self.topics}/trackvault/trigger') as triggers:
            self.expect_trigger(triggers)
            self.site.restart_broker(keep_store=False)
            self.expect_trigger(triggers)

    def test_state_outlives_broker_and_scheduler(self):
        self.put('day', 'music', {'Interval': {'start': '00:00', 'end': '23:59:59'}})
        on = {'mainMusicPlayer': {'music': {'scheduleId': 'day', 'scheduleEntryId': 'entry'}}}
        for harm in [lambda: None, lambda: self.site.restart_broker(keep_store=False), lambda: self.site.kill('cuecaster.service')]:
            harm()
            with self.site.subscribe(f'{self.topics}/trackvault/state') as states:
                self.assertEqual(states.next()[1], on)
        self.site.expect('cuecaster', 'DELETE', '/configuration/schedules/day')
        with self.site.subscribe(f'{self.topics}/trackvault/state') as states:
            self.assertEqual(states.next()[1], {'mainMusicPlayer': {}})

    def test_client_is_told_of_changes(self):
        with self.site.websocket('cuecaster', '/ws') as client:
            self.assertEqual([part['params']['path'].split('/')[0] for part in client.next()],
                             ['configuration', 'capabilities', 'time', 'state'])
            client.send({'jsonrpc': '2.0', 'id': 1, 'method': 'set', 'params': {
                'path': 'configuration/schedules/night', 'body': schedule('music', {'Trigger': {'at': '03:00'}})}})
            messages = iter(client.next, None)  # the service's capabilities may come in between
            self.assertIn('configuration/schedules/night', (message[0]['params']['path'] for message in messages))
            self.assertIn({'jsonrpc': '2.0', 'id': 1, 'result': {'status': 'ok'}}, messages)

    def test_center_sends_music_over_the_external_broker(self):
        topics = f'site/{self.site.id}'
        (self.site.directory / 'run/site/external').write_text(f'/run/{LOCAL_BROKER}')  # the site's own broker plays its part
        with self.site.subscribe(f'{topics}/event/scheduler/configuration', f'{topics}/error/settings') as events:
            self.assertEqual(events.next()[1]['version'], '6')
            self.site.expect('cuecaster', 'PUT', '/configuration/allowApiCallsOverExternalMqtt', True)
            self.assertTrue(events.next()[1]['message']['allowApiCallsOverExternalMqtt'])
            for request, error in [({'sequenceNumber': 7}, None), ('nonsense', 'Received malformed external MQTT message: ')]:
                self.site.publish(f'{topics}/settings/center-schedule', request)
                topic, event = events.next()
                if error:
                    self.assertEqual((topic, event['error'][:len(error)]), (f'{topics}/error/settings', error))
                else:
                    self.assertEqual(event['message']['cloudSchedulesSequenceNumber'], 7)


if __name__ == '__main__':
    main()
