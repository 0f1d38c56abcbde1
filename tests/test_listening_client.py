"""An installer's evening over the store's API, seen by a client that only listens: it has to end up with the truth."""

import time
import uuid

from harness import eventually, main
from store import StoreTest, sound


class Listener:
    """Holds the state that it was given first, and what it was told since."""

    def __init__(self, socket):
        self._socket = socket
        self.state = socket.next()['params']['body']

    def catch_up(self):
        """An answer comes behind all that was told before it."""
        self._socket.send({'jsonrpc': '2.0', 'id': 1, 'method': 'nothing', 'params': {'path': ''}})
        while 'error' not in (messages := self._socket.next()):
            for message in messages if isinstance(messages, list) else [messages]:
                self._apply(message['method'], message['params']['path'], message['params']['body'])
        return self.state

    def _apply(self, method, path, body):
        if not path:
            self.state = merged(self.state, body)
            return
        *way, last = path.split('/')
        place = self.state
        for name in way:
            place = place[name]
        if method == 'set':
            place[last] = body
        elif method == 'merge':
            place[last] = merged(place.get(last), body)
        else:
            place[last]['rows'] = getattr(self, f'_{method}')(place[last]['rows'], **body)

    def _insertRows(self, rows, newRows, target):  # noqa: N802, N803: as they are called on the wire
        at = {'First': lambda: 0, 'Last': lambda: len(rows),
              'AfterRowId': lambda: [row['id'] for row in rows].index(target['data']) + 1}[target['kind']]()
        return rows[:at] + newRows + rows[at:]

    def _removeRows(self, rows, ids):  # noqa: N802
        return [row for row in rows if row['id'] not in ids]

    def _moveRows(self, rows, ids, target):  # noqa: N802
        return self._insertRows(self._removeRows(rows, ids), [row for row in rows if row['id'] in ids], target)


def merged(old, patch):
    """A JSON merge patch."""
    if not isinstance(patch, dict):
        return patch
    new = dict(old) if isinstance(old, dict) else {}
    for key, value in patch.items():
        if value is None:
            new.pop(key, None)
        else:
            new[key] = merged(new.get(key), value)
    return new


def without_nulls(value):
    """A patch can't say null; a missing member means the same."""
    if not isinstance(value, dict):
        return value
    return {key: without_nulls(member) for key, member in value.items() if member is not None}


class Evening(StoreTest):
    maxDiff = None

    def test_listener_knows_everything(self):
        with self.site.websocket('trackvault', '/ws') as socket:
            listener = Listener(socket)

            def expect_truth():
                """Players also change by themselves, between the two looks."""
                for _ in range(50):
                    known, truth = without_nulls(listener.catch_up()), without_nulls(self.read(''))
                    if known == truth:
                        return
                    time.sleep(0.1)
                self.assertEqual(known, truth)

            def create(kind, data, name=None):
                name = name or str(uuid.uuid4())
                self.call(f'db/{kind}', 'create', {'id': name, 'data': data})
                return name

            def stream(url, **more):
                return {'url': url, 'proxy': {'kind': 'UseDefault'}, **more}

            library = str(uuid.uuid4())  # also the tag of its tracks
            tracklist = {'tags': {'Specific': [library]}, 'library': False, 'rows': [], 'defaultOrder': 'Linear'}
            create('tracklists', {**tracklist, 'library': True}, library)
            # Two of them are longer than what the sound card takes at once.
            first, second, third = self.upload(*(sound(1, level) for level in (11, 12, 13)), tag=library)
            self.upload(sound(1, 11), tag='music')  # the same file: the track gets another tag
            expect_truth()

            played = create('tracklists', {**tracklist, 'rows': [{'trackId': first}, {'trackId': second}]})
            rows = f'db/tracklists/{played}'
            self.call(rows, 'insertRows', {'newRows': [{'trackId': third}, {'trackId': first}],
                                           'target': {'kind': 'First'}})
            ids = [row['id'] for row in self.read(rows)['rows']]
            self.call(rows, 'moveRows', {'ids': [ids[0], ids[2]], 'target': {'kind': 'AfterRowId', 'data': ids[3]}})
            self.call(rows, 'removeRows', {'ids': [ids[1]]})
            expect_truth()

            radio = create('streams', stream('http://a/', clientData={'a': 1, 'b': 2}, niceName='Radio'))
            self.site.expect('trackvault', 'PUT', f'/v1/db/streams/{radio}', stream('http://b/', clientData={'a': 2}))
            self.call('db', 'merge', {'tracklists': {played: {'clientData': {'name': 'Evening'}}},
                                      'streams': {radio: {'niceName': 'Other'}}})
            self.call('db/defaultProxy', 'set', {'url': 'http://proxy/'})
            expect_truth()

            self.call('db/players', 'create', {'id': 'a', 'data': {}})
            action = create('triggerActions', {'clientData': {}, 'action': {
                'PlayTracklistSlotThenPause': {'id': played, 'numberOfTracks': 2}}})
            self.obey_scheduler(action)
            expect_truth()

            self.call('db/tags', 'remove', {'trackIds': [first], 'tags': {'Specific': ['music']}})
            for resource in f'tracklists/{library}', 'players/a', f'streams/{radio}', f'triggerActions/{action}':
                self.call(f'db/{resource}', 'remove')
            self.call('db/defaultProxy', 'set')
            expect_truth()
            self.assertEqual(listener.state['db']['tracks'], {})

    def obey_scheduler(self, action):
        """A trigger may come before its state."""
        reason = {'scheduleId': 's', 'scheduleEntryId': 'e'}
        topics = f'site/{self.site.id}/scheduling/trackvault'
        with self.site.subscribe(f'{topics}/capabilities') as capabilities:
            eventually(lambda: action in capabilities.next()[1]['triggerActions'])
        with self.site.websocket('trackvault', '/ws') as client:
            self.site.publish(f'{topics}/trigger', {'action': action, 'instance': 'a', **reason})
            self.site.publish(f'{topics}/state', {'a': {action: reason}})
            # Short tracks fit into the sound card's buffer, and are current for a moment only.
            while "'scheduleId': 's'" not in str(client.next()):
                pass
        self.wait_for_player('a', 'Stopped')


if __name__ == '__main__':
    main()
