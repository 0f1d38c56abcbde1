"""The center, as one site sees it: it calls the site over the external broker, tells the content store where tracks
are, and serves them and its schedules' documents.

    with Center(site) as center:
        track = center.add_track(pathlib.Path('spot.mp3').read_bytes())
        document = schedule([track], absoluteOneshotEntries=[{'trackId': ..., 'start': '12:00', 'dayOfTheWeek': 'Mon'}])
        center.create(document).answer()
        center.call('EnableCenterSchedule', id=document['id'])
"""

import json
import queue
import threading
import time
import uuid

from broker_link import BrokerLink
from file_server import FileServer

ANSWERS, ACKNOWLEDGEMENTS = 'center/answers', 'center/acknowledgements'
TRACK_URLS = 'center/command/content-urls/rpc'


def new_id():
    return str(uuid.uuid4())


def schedule(tracks=(), **members):
    """A document with a library of these tracks, and whatever else is given."""
    return {'id': new_id(), 'niceName': 'Spots', 'category': 'Advertisements', 'playlists': {},
            'library': {'id': new_id(), 'niceName': 'All spots', 'tracks': list(tracks)},
            'relativeOneshotEntries': [], 'relativeIntervalEntries': [],
            'absoluteOneshotEntries': [], 'absoluteIntervalEntries': [], **members}


def envelope(message, **topics):
    return json.dumps({'timestamp': int(time.time() * 1000), 'apiVersion': '1.0.0', **topics, 'message': message})


class Refused(Exception):
    def __init__(self, error):
        super().__init__(f'{error["reason"]}: {error["message"]}')
        self.reason, self.domain = error['reason'], error['domain']


class Call:
    def __init__(self):
        self.acknowledged, self.answered, self.message = threading.Event(), threading.Event(), None

    def answer(self, timeout=60):
        """Its data, or Refused."""
        if not self.answered.wait(timeout):
            raise TimeoutError(f'The site has not answered within {timeout} s.')
        if 'ErrorResponse' in self.message:
            raise Refused(self.message['ErrorResponse']['data'])
        return self.message['OkResponse']['data']


class Center:
    """`web`: its FileServer. `unasked`: topic and payload of what answers none of its calls, violations above all."""

    def __init__(self, site):
        self.commands = f'site/{site.id}/command/rpc'
        self.web, self.unasked, self._calls = FileServer(), queue.Queue(), {}
        topics = [ANSWERS, ACKNOWLEDGEMENTS, TRACK_URLS,
                  *(f'site/{site.id}/error/{layer}-protocol-violation' for layer in ('transport', 'rpc'))]
        self.link = BrokerLink(lambda: site.connect('center/broker.sock'), topics, self._on_message)

    def __enter__(self):
        if not self.link.subscribed.wait(60):
            raise TimeoutError('The external broker does not answer.')
        return self

    def __exit__(self, *_):
        self.link.close()
        self.web.close()

    # What it has

    def add_track(self, data, filename='spot.wav'):
        """The track, as a document names it."""
        track = {'trackId': new_id(), 'filename': filename, 'sizeBytes': len(data)}
        self.web.files[f'/{track["trackId"]}'] = data
        return track

    def add_document(self, document):
        """Its address."""
        self.web.files[f'/{document["id"]}'] = json.dumps(document).encode()
        return self.web.url(f'/{document["id"]}')

    # Its calls

    def send_all(self, methods):
        """As one burst. A Call for each."""
        calls = {new_id(): Call() for _ in methods}
        self._calls.update(calls)
        self.link.publish(*((self.commands, envelope({'Request': {'context': context, 'method': method}},
                                                     mqttReturnTopic=ANSWERS, mqttAckTopic=ACKNOWLEDGEMENTS).encode())
                            for context, method in zip(calls, methods)))
        return list(calls.values())

    def send(self, method, **fields):
        return self.send_all([{method: fields}])[0]

    def call(self, method, **fields):
        return self.send(method, **fields).answer()

    def create(self, document):
        return self.send('CreateCenterSchedule', id=document['id'], url=self.add_document(document))

    def states(self):
        """The name of each schedule's state. Asks until the site hears it, which it doesn't before it is up."""
        for _ in range(300):
            call = self.send('GetCenterScheduleStates')
            if call.answered.wait(0.2):
                break
        return {id: next(iter(state)) for id, state in call.answer()['scheduleStates'].items()}

    def _on_message(self, topic, text):
        payload = json.loads(text)
        (kind, content), = payload['message'].items()
        call = self._calls.get(content['context'])
        if topic == TRACK_URLS:
            self._tell_track_urls(payload['mqttReturnTopic'], content)
        elif call and topic == ACKNOWLEDGEMENTS and kind == 'Ack':
            call.acknowledged.set()
        elif call and topic == ANSWERS:
            call.message = payload['message']
            self._calls.pop(content['context']).answered.set()
        else:
            self.unasked.put((topic, payload))

    def _tell_track_urls(self, topic, request):
        known = [id for id in request['method']['GetTrackUrls']['trackIds'] if f'/{id}' in self.web.files]
        data = {'tracks': {id: {'url': self.web.url(f'/{id}')} for id in known}}
        self.link.publish((topic, envelope({'OkResponse': {'context': request['context'], 'data': data}}).encode()))
