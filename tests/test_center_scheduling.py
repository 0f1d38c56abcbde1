"""The center's schedules, from its request to their sound and away again, through the edge API, store and scheduler."""

import contextlib
import datetime
import json
import os
import random
import signal
import socket
import subprocess
import time

from harness import EXTERNAL_BROKER, eventually, main
import sample
from center import ANSWERS, Center, Refused, envelope, new_id, schedule
from store import StoreTest, meanwhile, sound

EDGE, STORE, SCHEDULER = 'zoa-edge-api.service', 'trackvault.service', 'cuecaster.service'
MUSIC = '6f2ba2ae-ea61-5198-b324-1ac5092b91c5'


class CenterTest(StoreTest):
    site_options = {'programs': [f'{program}.{kind}' for program in ('trackvault', 'cuecaster', 'zoa-edge-api')
                                 for kind in ('socket', 'service')]}

    def setUp(self):
        sample.serve_center(self.site)
        self.center = self.enterContext(Center(self.site))
        self.center.states()
        self.before = self.everything()

    def everything(self):
        content = self.read('db')
        files = (self.site.directory / 'vereviz/trackvault/storage').glob('*/*/*')
        return {'schedules': self.site.expect('cuecaster', 'GET', '/configuration/schedules').json(),
                'files': {path.parent.name + path.name for path in files},
                **{part: content[part] for part in ('tracks', 'tracklists', 'triggerActions')}}

    def expect_no_trace(self):
        self.assertEqual(self.center.states(), {})
        with contextlib.suppress(AssertionError):
            eventually(lambda: self.everything() == self.before)  # the files go a moment later
        self.assertEqual(self.everything(), self.before)

    def expect_refusal(self, call, reason):
        with self.assertRaises(Refused) as refusal:
            call.answer()
        self.assertEqual(refusal.exception.reason, reason, refusal.exception)

    def spots(self, *tracks, **members):
        """A document with a playlist and an entry; by default with a track of its own."""
        tracks = tracks or [self.center.add_track(sound(0.1, random.randrange(30000)))]
        ids = [track['trackId'] for track in tracks]
        return schedule(tracks, **{
            'playlists': {new_id(): {'niceName': 'Some', 'playbackOrder': 'Shuffle', 'trackIds': ids}},
            'absoluteOneshotEntries': [{'trackId': ids[0], 'start': '3:00', 'dayOfTheWeek': 'monday'}], **members})

    def delete(self, document):
        self.center.call('DeleteCenterSchedule', id=document['id'])


class Schedules(CenterTest):
    def test_spots_sound_at_their_time_and_leave_again(self):
        levels = [1111, 2222, 3333, 4444]
        tracks = [self.center.add_track(sound(0.3, level)) for level in levels]
        ids, lists = [track['trackId'] for track in tracks], [new_id(), new_id()]
        begin = datetime.datetime.now().replace(microsecond=0) + datetime.timedelta(seconds=8)
        times = [begin + datetime.timedelta(seconds=2 * number) for number in range(4)]
        opening, closing = (datetime.datetime.combine(begin, datetime.time.fromisoformat(hour))
                            for hour in sample.WORKING_HOURS)
        day = {'dayOfTheWeek': f'{begin:%A}'.upper()}
        slots = {'tracksPerSlot': 1, 'slotPeriodSeconds': 3600, **day}
        document = schedule(
            tracks, playlists={id: {'niceName': 'One', 'playbackOrder': 'Linear', 'trackIds': [track]}
                               for id, track in zip(lists, ids[2:])},
            absoluteOneshotEntries=[{'trackId': ids[0], 'start': f'{times[0]:%T}', **day}],
            relativeOneshotEntries=[{'trackId': ids[1], 'relativeTo': 'End', **day,
                                     'offsetSeconds': int((times[1] - closing).total_seconds())}],
            absoluteIntervalEntries=[{'tracklistId': lists[0], 'start': f'{times[2]:%T}', 'end': '20:00', **slots}],
            relativeIntervalEntries=[{'tracklistId': lists[1], 'endOffsetSeconds': 0, **slots,
                                      'startOffsetSeconds': int((times[3] - opening).total_seconds())}])

        self.assertIsNone(self.center.create(document).answer())
        self.assertEqual(self.center.states(), {document['id']: 'Done'})
        self.assertFalse(self.everything()['schedules'][document['id']]['enabled'])
        self.center.call('EnableCenterSchedule', id=document['id'].upper())
        for level, due in zip(levels, times):
            eventually(lambda: self.played(level))
            self.assertTrue(0 <= time.time() - due.timestamp() < 10, (level, time.time() - due.timestamp()))
        for level in levels:
            eventually(lambda: self.played(level, frames=14400))  # to its last one
        self.center.call('DeleteCenterSchedule', id=document['id'].upper())
        self.expect_no_trace()

    def test_a_failed_creation_harms_nothing(self):
        self.upload(sound(0.1, 5))
        track = self.center.add_track(sound(0.1, 6))
        first = self.spots(track, track)
        self.center.create(first).answer()
        with_first = self.everything()
        night = {'tracklistId': new_id(), 'start': '22:00', 'end': '02:00', 'tracksPerSlot': 1, 'dayOfTheWeek': 'Mon',
                 'slotPeriodSeconds': 60}
        for document, reason in [
            (self.spots(id=first['id']), 'IdAlreadyInUse'),
            (self.spots(track, library=first['library']), 'IdAlreadyInUse'),
            (self.spots(track, library=first['library'] | {'id': MUSIC}), 'IdAlreadyInUse'),
            (self.spots(track, playlists=first['playlists']), 'IdAlreadyInUse'),
            (self.spots(track | {'sizeBytes': 1 << 60}), 'NotEnoughStorageSpace'),
            (self.spots(category='Music'), 'InvalidCenterSchedule'),
            (self.spots(absoluteIntervalEntries=[night]), 'InternalError'),
        ]:
            self.expect_refusal(self.center.create(document), reason)
            self.assertEqual(self.center.states(), {first['id']: 'Done'})
            eventually(lambda: self.everything() == with_first)
        self.delete(first)

    def test_a_deletion_ends_a_download(self):
        for stage in 'document', 'track':
            document, web = self.spots(), self.center.web
            web.holding.clear()
            web.faults['/' + (document['id'] if stage == 'document' else document['library']['tracks'][0]['trackId'])] \
                .append('hold')
            creation = self.center.create(document)
            self.assertTrue(web.holding.wait(30))
            self.assertEqual(self.center.states(), {document['id']: 'Downloading'})
            self.expect_refusal(self.center.send('EnableCenterSchedule', id=document['id']), 'BadState')
            self.delete(document)
            self.expect_refusal(creation, 'DeletedBeforeDone')
            self.expect_no_trace()
        web.released.set()
        time.sleep(0.5)
        self.expect_no_trace()

    def test_a_deletion_waits_for_the_scheduler(self):
        document = self.spots()
        self.site.kill(SCHEDULER, signal.SIGSTOP)
        try:
            creation = self.center.create(document)
            eventually(lambda: document['library']['id'] in self.read('db/tracklists'))
            time.sleep(0.3)
            deletions = [self.center.send('DeleteCenterSchedule', id=document['id']) for _ in range(2)]
            self.assertEqual(self.center.states(), {document['id']: 'Deleting'})
        finally:
            self.site.kill(SCHEDULER, signal.SIGCONT)
        self.expect_refusal(creation, 'DeletedBeforeDone')
        self.assertEqual([deletion.answer() for deletion in deletions], [None, None])
        self.expect_no_trace()

    def test_downloads_go_through_the_stores_proxy(self):
        with socket.create_server(('127.0.0.1', 0)) as free:
            port = free.getsockname()[1]
        settings = self.site.directory / 'proxy.conf'
        settings.write_text(f'Port {port}\nListen 127.0.0.1\nBasicAuth shop hush-hush\nTimeout 30\n')
        proxy = self.enterContext(subprocess.Popen(['tinyproxy', '-d', '-c', settings], stdout=subprocess.PIPE))
        self.addCleanup(proxy.kill)
        next(line for line in proxy.stdout if b'Accepting connections' in line)
        self.call('db/defaultProxy', 'set',
                  {'url': f'http://127.0.0.1:{port}', 'auth': {'user': 'shop', 'pass': 'hush-hush'}})
        self.addCleanup(self.call, 'db/defaultProxy', 'set')

        document = self.spots()
        self.center.web.faults[f'/{document["id"]}'] = [503, 500]
        self.center.create(document).answer()
        self.assertEqual(['tinyproxy' in headers.get('Via', '') for _, headers in self.center.web.asked], [True] * 4)
        self.assertNotIn('hush-hush', self.site.log(EDGE) + self.site.log(STORE))
        self.delete(document)

    def test_a_burst_loses_no_answer(self):
        calls = self.center.send_all([{'GetCenterScheduleStates': {}}, {'DeleteCenterSchedule': {'id': new_id()}}] * 50)
        self.assertEqual([call.answer() for call in calls], [{'scheduleStates': {}}, None] * 50)
        self.assertTrue(all(call.acknowledged.is_set() for call in calls))

    def test_an_unreadable_message_is_answered(self):
        for payload, topic, reason in [
            ('nonsense', f'site/{self.site.id}/error/transport-protocol-violation', 'TransportParseError'),
            (envelope('Request', mqttReturnTopic=ANSWERS), ANSWERS, 'RpcParseError'),
        ]:
            self.site.publish(self.center.commands, payload, broker=EXTERNAL_BROKER)
            found, answer = self.center.unasked.get(timeout=60)
            self.assertEqual((found, answer['message']['ErrorResponse']['data']['reason']), (topic, reason))

    def test_the_broker_may_come_late_and_again(self):
        self.site.stop_unit('external-broker.service')
        self.site.stop_unit(EDGE)
        self.site.start_unit(EDGE)
        for _ in range(2):
            self.site.stop_unit('external-broker.service')
            self.site.start_unit('external-broker.service')
            self.assertEqual(self.center.states(), {})


class Crashes(CenterTest):
    def test_a_schedule_is_whole_or_gone(self):
        """One of the three programs is killed at any moment, under creations and deletions; ROUNDS says how often."""
        shared = self.center.add_track(sound(0.1, 1))
        documents, kept, deleted = {}, set(), set()

        def succeeds(call):
            with contextlib.suppress(Refused, TimeoutError):
                return call.answer(timeout=random.choice([0.03, 0.5])) is None

        def come_and_go():
            document = self.spots(shared, self.center.add_track(sound(0.1, random.randrange(30000))))
            documents[document['id']] = document
            if succeeds(self.center.create(document)) and random.random() < 0.2:
                kept.add(document['id'])
            elif succeeds(self.center.send('DeleteCenterSchedule', id=document['id'])):
                deleted.add(document['id'])

        for _ in range(int(os.environ.get('ROUNDS', 6))):
            with meanwhile(come_and_go, come_and_go, come_and_go):
                time.sleep(random.uniform(0.05, 0.4))
                self.crash(random.choice([EDGE, STORE, SCHEDULER]))
            self.site.stop_unit(EDGE)
            for unit in STORE, SCHEDULER, EDGE:
                self.site.start_unit(unit)
            states = self.center.states()
            self.assertLessEqual(set(states.values()), {'Done'})
            self.assertLessEqual(kept, states.keys())
            self.assertFalse(deleted & states.keys())
            self.expect_exactly([documents[id] for id in states])
            for id in states:
                self.delete(documents[id])
            kept.clear()
        self.expect_no_trace()

    def expect_exactly(self, documents):
        found = self.everything()
        entries = [entry for document in documents for entry in found['schedules'][document['id']]['entries'].values()]
        wanted = {'schedules': {document['id'] for document in documents},
                  'tracks': {track['trackId'] for document in documents for track in document['library']['tracks']},
                  'tracklists': {id for document in documents
                                 for id in (document['library']['id'], *document['playlists'])},
                  'triggerActions': {entry['activityIds'][0] for entry in entries}}
        self.assertEqual({part: found[part].keys() - self.before[part].keys() for part in wanted}, wanted)
        eventually(lambda: self.everything()['files'] == {track['signature'] for track in found['tracks'].values()})


class OwnFile(CenterTest):
    def test_a_failed_write_costs_its_request(self):
        file = self.site.directory / 'vereviz/zoa-edge-api/db.json'
        self.assertEqual(file.read_text(), '{"version":1,"schedules":{}}')
        file.unlink()
        file.mkdir()
        document = self.spots()
        self.expect_refusal(self.center.create(document), 'InternalError')
        self.expect_no_trace()
        file.rmdir()
        self.center.create(document).answer()
        self.assertEqual(json.loads(file.read_text())['schedules'][document['id']]['state'], {'Done': {}})

        self.site.stop_unit(EDGE)
        file.write_text('{"version":1}')
        with contextlib.suppress(Exception):  # it may or may not have been ready by then
            self.site.start_unit(EDGE)
        eventually(lambda: 'Failed to open database: missing field `schedules`' in self.site.log(EDGE))
        self.assertEqual(file.read_text(), '{"version":1}')


if __name__ == '__main__':
    main()
