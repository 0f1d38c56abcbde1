"""Stands in for the site's leader: owns the site file, takes batches, announces changes, passes requests on to devices.

    PATCH /v3.0                       a batch
    PATCH /v3.0/classSettings/<id>    gain and mute
    any   /api/proxy/<device>/<path>  see devices.py
    POST  /control/<name>             for tests: a public method of Control, with its arguments as a JSON object
"""

import asyncio
import collections
import contextlib
import json
import os
import pathlib
import socket

import new_site
from announcer import Announcer
from configuration import Configuration, Invalid, reference, replace_file
from devices import Devices

FOLDER = pathlib.Path('/etc/vereviz/zuzov-idiz')
SITE_FILE = FOLDER / 'v2_configuration.json'
DEVICES_FILE = pathlib.Path('/etc/vereviz/member-devices/state.json')  # what the other devices keep on their own flash
BATCH_TYPE = 'application/vnd.dizo.zuzov-idiz.json-patch+json'
TIME_LIMIT = 30  # seconds until a request that hangs is answered with 504

Request = collections.namedtuple('Request', 'method path content_type body')
Answer = collections.namedtuple('Answer', 'status body headers', defaults=(b'', {}))
FROM_DEVICE = {'Status-Code-Origin': 'device'}


def json_answer(value):
    return Answer(200, json.dumps(value).encode(), {'Content-Type': 'application/json'})


def first_configuration():
    """The file's; a new one for a leader without a file; None where there is nothing to lead."""
    with contextlib.suppress(OSError, ValueError, KeyError):
        if SITE_FILE.exists():
            return Configuration(SITE_FILE, SITE_FILE.read_text())
        settings = json.loads((FOLDER / 'settings.json').read_text())
        if settings['isLeader']:
            configuration = Configuration(SITE_FILE, json.dumps(new_site.new_site(settings['siteId'])))
            configuration.save()
            return configuration
    return None


class Leader:
    def __init__(self):
        self.configuration, self.announcer = first_configuration(), Announcer()
        self.devices, self.sip_delay = Devices(self._device_changed), 0
        if DEVICES_FILE.exists():
            self.devices.load(json.loads(DEVICES_FILE.read_text()))

    def change(self, batch, heard=True):
        for path, change in self.configuration.apply(batch):
            if heard:
                self.announcer.announce(self.configuration.site_id, path, change)

    def carry_out(self, request):
        if not self.configuration:
            return Answer(409, b'There is no site.')
        try:
            match request.method, request.path.split('/', 4)[1:], request.content_type:
                case 'PATCH', ['v3.0'], content_type if content_type == BATCH_TYPE:
                    self.change(json.loads(request.body))
                    return Answer(204)
                case 'PATCH', ['v3.0', 'classSettings', id], 'application/json':
                    return self._patch_class_setting(id, json.loads(request.body))
                case _, ['api', 'proxy', id, target], _ if id in self.configuration.records['devices']:
                    return self._ask_device(id, target, request)
        except (Invalid, ValueError) as fault:
            return Answer(400, str(fault).encode())
        return Answer(404)

    def _patch_class_setting(self, id, patch):
        if id not in self.configuration.records['classSettings']:
            return Answer(404)
        if not isinstance(patch, dict) or patch.pop('type', None) != 'classSetting':
            raise Invalid('Not a class setting')
        self.change([{'op': 'replace', 'path': f'/classSettings/{id}/{member}', 'value': value}
                     for member, value in patch.items() if value is not None])
        return json_answer(self.configuration.records['classSettings'][id])

    def _ask_device(self, id, target, request):
        status, content_type, body = self.devices.request(id, request.method, target, request.body)
        self.keep_devices()
        return Answer(status, body, {'Content-Type': content_type, **(FROM_DEVICE if status >= 300 else {})})

    def keep_devices(self):
        if state := self.devices.state():
            replace_file(DEVICES_FILE, json.dumps(state))
        else:
            DEVICES_FILE.unlink(missing_ok=True)

    def _device_changed(self, device_id, _what):
        if self.sip_delay:
            asyncio.get_running_loop().call_later(self.sip_delay, self._show_sip_source, device_id)
        else:
            self._show_sip_source(device_id)

    def _show_sip_source(self, device_id):
        records = self.configuration.records
        if any(one['type'] == 'SIP' and one['device']['id'] == device_id for one in records['sources'].values()):
            return
        source, selection = new_site.source(self.configuration.site_id, device_id, 'SIP')
        batch = [{'op': 'add', 'path': f'/sources/{source["id"]}', 'value': source}]
        sink = next((sink for sink in records['sinks'].values() if sink['device']['id'] == device_id), {})
        if config := sink.get('destinationConfig'):
            batch += [{'op': 'add', 'path': f'/sourceSelections/{selection["id"]}', 'value': selection},
                      {'op': 'add', 'path': f'/destinationConfigs/{config["id"]}/sourceSelections/-',
                       'value': reference(selection['id'])}]
        self.change(batch)


class Control:
    """Stands between the leader and its clients, and is the tests' handle on both."""

    def __init__(self, leader):
        self._leader, self._requests, self._faults, self._held = leader, collections.deque(maxlen=10_000), [], set()

    def site(self):
        return self._leader.configuration.public()

    def batch(self, changes, heard=True):
        """A third party's; announced like any other, unless nobody is to hear of it."""
        self._leader.change(changes, heard)

    def new_site(self, **size):
        """Another configuration in the place of the present one, unannounced; see new_site.new_site."""
        content = new_site.new_site(self._leader.configuration.site_id, **size)
        self._leader.configuration = Configuration(SITE_FILE, json.dumps(content))
        self.write_file()

    def write_file(self):
        """Again, after a test has broken it."""
        self._leader.configuration.save()

    def announce(self, op, path, value=None):
        """A change that the file needn't have, behind all that was announced before."""
        change = json.dumps({'op': op, 'path': path, 'value': value})
        self._leader.announcer.announce(self._leader.configuration.site_id, path, change)

    async def announced(self):
        """Returns when the broker has taken every announcement so far."""
        await self._leader.announcer.settled()

    def devices(self):
        return self._leader.devices.state()

    def load_devices(self, state):
        self._leader.devices.load(state)
        self._leader.keep_devices()

    def sip_delay(self, seconds):
        self._leader.sip_delay = seconds

    def requests(self):
        """Those since the last call."""
        taken, self._requests = self._requests, collections.deque(maxlen=self._requests.maxlen)
        return [{**request._asdict(), 'body': request.body.decode(errors='replace')} for request in taken]

    def fault(self, how, nth=1, count=1, path='', status=500, body='Refused.'):
        """For `count` requests in a row, from the nth from now on; only those count whose path holds `path`.

        refuse       not carried out, answered with `status` and `body` (Latin-1, so that it can be any bytes)
        drop         not carried out, and the connection closed
        timeout      carried out, answered 504
        hold         carried out, answered after release()
        hold_before  carried out and answered after release()"""
        if how not in ('refuse', 'drop', 'timeout', 'hold', 'hold_before'):
            raise Invalid(f'No such fault: {how}')
        self._faults.append({'how': how, 'passing': nth - 1, 'left': count, 'path': path,
                             'status': status, 'body': body})

    def held(self):
        return len(self._held)

    def release(self, timeout=False):
        """Forgets all faults and lets the held requests go on; with `timeout`, as if their time had run out."""
        self._faults.clear()
        for held in self._held:
            if not held.done():
                held.set_result(not timeout)
        self._held.clear()

    async def _hold(self):
        held = asyncio.get_running_loop().create_future()
        self._held.add(held)
        try:
            return await asyncio.wait_for(held, TIME_LIMIT)
        except asyncio.TimeoutError:
            self._held.discard(held)
            return False

    def _fault_of(self, request):
        due = {}
        for fault in self._faults:
            if fault['path'] not in request.path:
                continue
            if fault['passing']:
                fault['passing'] -= 1
            elif fault['left'] and not due:
                fault['left'] -= 1
                due = fault
        return due

    async def _pass_on(self, request):
        self._requests.append(request)
        fault = self._fault_of(request)
        how = fault.get('how')
        if how == 'drop':
            return None
        if how == 'refuse':
            origin = FROM_DEVICE if request.path.startswith('/api/proxy/') else {}
            return Answer(fault['status'], fault['body'].encode('latin-1'), origin)
        if how == 'hold_before' and not await self._hold():
            return Answer(504)
        answer = self._leader.carry_out(request)
        return Answer(504) if how == 'timeout' or (how == 'hold' and not await self._hold()) else answer

    async def _obey(self, request):
        name = request.path.removeprefix('/control/')
        if name.startswith('_') or not hasattr(self, name):
            return Answer(404)
        try:
            result = getattr(self, name)(**json.loads(request.body or '{}'))
            return json_answer(await result if asyncio.iscoroutine(result) else result)
        except (Invalid, TypeError, ValueError, AttributeError) as fault:
            return Answer(400, str(fault).encode())

    async def _serve(self, reader, writer):
        """One request for each connection."""
        with contextlib.closing(writer), contextlib.suppress(OSError, ValueError, asyncio.IncompleteReadError):
            first, *lines = (await reader.readuntil(b'\r\n\r\n')).decode('latin-1').rstrip().split('\r\n')
            method, path, _ = first.split(' ')
            headers = {name.lower(): value.strip() for name, _, value in (line.partition(':') for line in lines)}
            body = await reader.readexactly(int(headers.get('content-length', 0)))
            request = Request(method, path, headers.get('content-type'), body)
            if answer := await (self._obey if path.startswith('/control/') else self._pass_on)(request):
                fields = {**answer.headers, 'Content-Length': len(answer.body), 'Connection': 'close'}
                head = ''.join(f'{name}: {value}\r\n' for name, value in fields.items())
                writer.write(f'HTTP/1.1 {answer.status} \r\n{head}\r\n'.encode() + answer.body)
                await writer.drain()


async def main():
    leader = Leader()
    await asyncio.start_unix_server(Control(leader)._serve, sock=socket.socket(fileno=3))
    with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM) as notices:
        notices.sendto(b'READY=1', os.environ['NOTIFY_SOCKET'])
    await leader.announcer.run()


if __name__ == '__main__':
    asyncio.run(main())
