"""What the tests of the edge API share: its requests, the leader's controls, and what listeners and the center see."""

import json
import pathlib
import sys

from harness import EXTERNAL_BROKER, SiteTest

sys.path.append(str(pathlib.Path(__file__).resolve().parent.parent / 'platform/leader'))
from new_site import id_of  # noqa: F401: tests expect it

UNIT = 'zoa-edge-api.service'
LEADER = 'sitewright-leader.service'
PROGRAMS = ['sitewright-leader.socket', LEADER, 'zoa-edge-api.socket', UNIT]


class Leader:
    """The methods of Control in platform/leader/leader.py: leader.fault(how='refuse', nth=2)."""

    def __init__(self, site):
        self._site = site

    def __getattr__(self, name):
        return lambda **arguments: self._site.expect('sitewright-leader', 'POST', f'/control/{name}', arguments,
                                                     timeout=60).json()

    def set(self, path, value):
        self.batch(changes=[{'op': 'replace', 'path': path, 'value': value}])

    def record(self, collection, id):
        return next(record for record in self.site()[collection] if record['id'] == id)


def whole_event(subscription, timeout=20):
    """Topic, sequence number and payload of the center's next event, put together from its chunks."""
    topic, first = subscription.next(timeout)
    chunks = [first] + [subscription.next()[1] for _ in range(first['numberOfChunks'] - 1)]
    numbers = [(chunk['sequenceNumber'], chunk['chunkNumber']) for chunk in chunks]
    assert numbers == [(first['sequenceNumber'], number + 1) for number in range(len(chunks))], numbers
    return topic, first['sequenceNumber'], json.loads(''.join(chunk['payload'] for chunk in chunks))


class EdgeTest(SiteTest):
    site_options = {'programs': PROGRAMS}

    @property
    def leader(self):
        return Leader(self.site)

    @property
    def folder(self):
        return self.site.directory / 'vereviz/zoa-edge-api'

    def api(self, method, path, body=None, headers=(), timeout=30):
        """Through the device's web server; the path begins with the collection."""
        return self.site.http('web', method, f'/quirn/zoa-dezu/api/v1.4/{path}', body, headers, timeout)

    def expect(self, status, *request, **more):
        """The body of a reply that must have this status."""
        reply = self.api(*request, **more)
        self.assertEqual(reply.status, status, reply.body)
        return reply.json()

    def read(self, path):
        return self.expect(200, 'GET', path)

    def listen(self):
        return self.site.websocket('zoa-dezu', '/ws')

    def center(self, *topics):
        """Topics below site/<id>/ on the external broker."""
        return self.site.subscribe(*(f'site/{self.site.id}/{topic}' for topic in topics), qos=1, broker=EXTERNAL_BROKER)
