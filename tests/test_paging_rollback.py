"""A change of a paging source that fails at any of its requests, or is cut short there, leaves no trace."""

import concurrent.futures
import contextlib
import itertools
import json
import time

import websockets

from edge import UNIT
from harness import eventually, main
from paging import B, C, EVERYWHERE, PagingTest, account, sip, source, tls

HOST = {'multicastAddress': '239.1.2.3', 'port': 5004}
CHANGED = {'prio': 4600, 'niceName': 'Changed', 'soundProfile': 'music', 'latency': 'default', 'gainOffset': -3}
# What a device had before any paging source came.
OCCUPIED = {'parameters': {'AudioSource.A0.AudioSupport': 'yes', 'Audio.DuplexMode': 'half',
                           'AudioSource.A0.VerevizProcessing.EchoCancellingEnabled': 'no'},
            'accounts': {'desk': {'Id': 'desk', 'UserId': 'other', 'Password': 'theirs', 'Registrar': 'elsewhere',
                                  'PublicDomain': '', 'SIPSEnabled': False, 'Transport': 'tcp',
                                  'MediaEncryption': 'None', 'VerifyServerCertificate': False}}}


def changes():
    """By name: the source that is there, or None, and the request. Priority 4600 is taken, so that others move."""
    stream = source('externalRtp', name='Stream', externalRtpHost={'port': 6000}) | {'latency': 'normal'}
    secure = source('sipPaging', name='Secure', sip=sip(tls()), destinations=EVERYWHERE) | {'owner': 'desk'}
    return {
        'make a stream': (None, 'POST', source('externalRtp', prio=4600, externalRtpHost=HOST)),
        'make a line-in': (None, 'POST', source('lineIn', prio=4600)),
        'make a secure talkback over an account': (None, 'POST', source('sipTalkback', B, 4600, sip=sip(tls()))),
        'change a stream': (stream, 'PATCH', CHANGED | {'options': {'externalRtpHost': HOST,
                                                                    'destinations': EVERYWHERE}}),
        'move a line-in': (source('lineIn'), 'PATCH', CHANGED | {'options': {'deviceId': C}}),
        'move a talkback': (source('quirnTalkback') | {'gainOffset': 2}, 'PATCH', {'options': {'deviceId': B}}),
        'move an account over another': (source('sipTalkback', sip=sip()), 'PATCH', {'options': {'deviceId': B}}),
        'move with CA certificates': (secure, 'PATCH', CHANGED | {'options': {'deviceId': C, 'sip': {
            'sipAccount': {'transportMode': tls('new', None)}, 'sipOptions': {'audioCodecs': ['PCMA']}}}}),
        'give a first account': (source('sipPaging'), 'PATCH', {'options': {'sip': {'sipAccount': account(tls())}}}),
        'change certificates': (secure, 'PATCH', {'options': {'sip': {
            'sipAccount': {'transportMode': tls('new', ['three'])}, 'sipOptions': {'sipPort': 5070}}}}),
        'delete a stream': (stream, 'DELETE', None),
        'replace a secure source': (secure, 'PUT', source('sipTalkback', prio=4600, sip=sip())),
        'replace a stream by a stream': (stream, 'PUT', source('externalRtp', prio=4600)),
        'change the defaults': (source('quirnPaging'), 'PATCH', {'defaultSoundProfile': 'music'}),
    }


def so_far(subscription):
    messages = []
    with contextlib.suppress(AssertionError):
        while True:
            messages.append(subscription.next(0))
    return messages


class Rollback(PagingTest):
    maxDiff = None

    def prepare(self, name):
        """Gives the request."""
        present, method, body = changes()[name]
        self.start_afresh()
        self.show_sip_sources()
        self.leader.load_devices(state={B: OCCUPIED})
        self.create('quirnMediaClip', C, 4600)
        self.create('externalRtp', prio=4400)
        id = present and self.expect(201, 'POST', 'pagingSources', present)['id']
        self.settle()
        return method, f'pagingSources/{id}' if id and 'defaults' not in name else 'pagingSources', body

    def killed_at(self, nth, request):
        """Gives what a listener has heard until then."""
        self.leader.fault(how='hold', nth=nth)
        entries = []
        with self.listen() as client, concurrent.futures.ThreadPoolExecutor() as pool:
            client.next()
            pool.submit(self.api, *request)
            eventually(self.leader.held)
            self.kill()
            with self.assertRaises(websockets.ConnectionClosed):
                while True:
                    entries += client.next()['params']['body']
        self.leader.release()
        self.start()
        return entries

    def assert_nothing_new_in(self, entries, instances):
        """The rollback's own batch may come back as what has always been so."""
        for entry in entries:
            self.assertRegex(entry['path'], '^pagingSources/instances/[^/]+/options/destinations/')
            _, _, id, _, _, member = entry['path'].split('/')
            options = instances[id]['options']
            destinations = options.get('destinations') or {'physicalZones': [], 'devices': [options['deviceId']]}
            self.assertEqual(entry['value'], destinations[member])

    def sweep(self, request, center):
        before = self.picture()
        instances = {instance['id']: instance for instance in self.read('pagingSources')['instances']}
        for nth in itertools.count(1):
            with self.listen() as client:
                client.next()
                for how in 'refuse', 'timeout':
                    self.leader.requests()
                    self.leader.fault(how=how, nth=nth)
                    if self.api(*request).status < 300:
                        # Only the deletion of a client certificate comes after the commit.
                        for late in self.leader.requests()[nth - 1:]:
                            self.assertRegex(late['body'], '(?s)DeleteCertificates.*SIP Client')
                        return self.assertNotEqual(self.picture(), before)
                    self.assert_nothing_new_in(self.heard(client), instances)
                    self.assertEqual(self.picture(), before, f'{how} at {nth}')
            self.assert_nothing_new_in(self.killed_at(nth, request), instances)
            self.assertEqual(self.picture(), before, f'killed at {nth}')

            for topic, payload in so_far(center):  # every start tells the states again
                self.assertTrue(payload and topic.split('/')[-1] in instances, topic)

    def test_each_change_fails_at_each_of_its_requests(self):
        for name in changes():
            with self.subTest(name):
                request = self.prepare(name)
                with self.center('event/zoa-dezu/pagingSourceActive/+') as center:
                    self.sweep(request, center)

    def test_a_renamed_stream_keeps_its_name_when_its_replacement_fails(self):
        path = f'pagingSources/{self.create("externalRtp", name="Old")["id"]}'
        self.expect(200, 'PATCH', path, {'niceName': 'New'})
        before = self.picture()
        self.leader.fault(how='refuse', nth=2)
        self.expect(500, 'PUT', path, source('externalRtp', name='Newest'))
        self.assertEqual(self.picture(), before)

    def test_a_change_leaves_no_trace_although_the_leader_carries_it_out_after_its_time(self):
        replacement = 'replace a stream by a stream'
        for name, late in (replacement, 1), (replacement, 2), ('move a line-in', 1):
            with self.subTest(name, late=late), concurrent.futures.ThreadPoolExecutor() as pool:
                request = self.prepare(name)
                before = self.picture()
                self.leader.requests()
                self.leader.fault(how='refuse', nth=late, path='/v3.0', status=504)
                self.leader.fault(how='hold_before', nth=late + 1, path='/v3.0')
                reply = pool.submit(self.api, *request)
                eventually(self.leader.held)
                batches = [each['body'] for each in self.leader.requests() if each['path'] == '/v3.0']
                self.leader.batch(changes=json.loads(batches[late - 1]))
                self.leader.release()
                self.assertEqual(reply.result().status, 408)
                self.settle()
                self.assertEqual(self.picture(), before)

    def test_a_step_that_fails_twice_is_reported_and_the_others_still_run(self):
        request = self.prepare('make a line-in')
        before = self.picture()
        self.leader.fault(how='refuse', path='/v3.0', count=5, status=504)
        begin = time.monotonic()
        reply = self.expect(500, *request)
        self.assertGreaterEqual(time.monotonic() - begin, 2)
        timed_out = 'Max timeout was reached when attempting to send request to audio site.'
        self.assertEqual(reply, {'origin': {'code': 'TimeOut', 'message': timed_out}, 'errors': [
            {'code': 'InternalError',
             'message': f'Fatal rollback error: Step has failed with error: {timed_out}. Will not retry.'}]})
        self.assertIn('retrying in 2 seconds.', self.site.log(UNIT))
        self.assertEqual(self.picture(), before)


if __name__ == '__main__':
    main()
