"""The audio routing service: hands a loopback of the sound card to every source, has one owner at a time, and keeps the
streams that it is told to receive and to send. It carries no sound: a test says what the streams do.
"""

import json
import pathlib

from frame import Service, method

LOOPBACKS = 8  # the sound card's subdevices, one for each source; /etc/asound.conf names them
APPLICATION = 'com.dizo.MixDesk.Application'
NETRECV, NETSEND = 'com.dizo.MixDesk.Netrecv', 'com.dizo.MixDesk.Netsend'
RECEIVER = 'localhw_0'
OK = json.dumps({'status': 'ok'})


def refusal(text):
    return json.dumps({'error': text})


class MixDesk(Service):
    NAME = 'com.dizo.MixDesk'

    def __init__(self, site):
        super().__init__(site)
        self._forget()

    def _forget(self):
        self._owner, self._sources = '', {}
        self._received, self._status, self._sent = {'Sources': {}, 'Prio': []}, {}, {}

    async def restart(self):
        """As a new process, which knows nothing of the one before."""
        await self.leave()
        self._forget()
        await self.come_back()

    def subdevices(self):
        """Where each registered source plays."""
        return self._sources

    @method('Register', 's', 's', APPLICATION)
    def register(self, _, text):
        name = json.loads(text)['Name']
        free = [number for number in range(LOOPBACKS) if number not in self._sources.values()]
        if name not in self._sources and not free:
            return refusal('Too many sources.')
        self._sources.setdefault(name, free[0] if free else None)
        return json.dumps({'SinkAlsaDevice': f'loopback{self._sources[name]}'})

    @method('Unregister', 's', 's', APPLICATION)
    def unregister(self, _, text):
        known = self._sources.pop(json.loads(text)['Name'], None) is not None
        return OK if known else refusal('Failed to unregister source.')

    @method('GetDeviceInfo', 's', 's')
    def device_info(self, *_):
        return json.dumps({'Manager': self._owner})

    @method('TakeOwnership', 's', 's')
    async def take_ownership(self, call, _):
        caller = await self._caller(call)
        return self._hand_over(caller, caller)

    @method('RemoveOwnership', 's', 's')
    async def remove_ownership(self, call, _):
        return self._hand_over(await self._caller(call), '')

    def _hand_over(self, caller, owner):
        if self._owner not in ('', caller):
            return refusal(f'Owned by {self._owner}.')
        self._owner = owner
        return OK

    async def _caller(self, call):
        """Told by its process: all accounts may be one here."""
        process = await self.ask_bus('GetConnectionUnixProcessID', call.sender)
        return 'castwarden' if pathlib.Path(f'/proc/{process}/comm').read_text() == 'castwarden\n' else 'zuzov-idiz'

    # Streams

    def state(self):
        return {'owner': self._owner, 'received': self._received, 'sent': self._sent}

    @method('RecvSet', 's', 's', NETRECV)
    def set_received(self, _, text):
        received = json.loads(text)[RECEIVER]
        if sorted(received['Prio']) != sorted(received['Sources']):
            return refusal('Prio does not list the sources.')
        self._received = received
        self._status = {stream: status for stream, status in self._status.items() if stream in received['Sources']}
        return OK

    @method('RecvGetStatus', 's', 's', NETRECV)
    def status(self, *_):
        idle = {'Status': 'STREAM_STATE_IDLE', 'Activeness': 'STREAM_ACTIVENESS_INACTIVE'}
        streams = {stream: self._status.get(stream, idle) for stream in self._received['Sources']}
        return json.dumps({RECEIVER: {'ConnectionType': 'internal', **streams}})

    def set_status(self, stream, status, activeness='ACTIVE'):
        """set_status('SIP-0', 'PAUSED')"""
        self._status[stream] = {'Status': f'STREAM_STATE_{status}', 'Activeness': f'STREAM_ACTIVENESS_{activeness}'}
        self.signal(self.PATH, NETRECV, 'StatusUpdate', 's', self.status())

    @method('SendGet', 's', 's', NETSEND)
    def sent(self, *_):
        return json.dumps(self._sent)

    @method('SendSet', 's', 's', NETSEND)
    def set_sent(self, _, text):
        self._sent = json.loads(text)
        return OK

    def create_stream(self, stream):
        self._sent[stream] = {'Enabled': False, 'Sinks': [], 'Profile': 'normal'}
        self.signal(self.PATH, NETSEND, 'Create', 's', stream)

    def remove_stream(self, stream):
        del self._sent[stream]
        self.signal(self.PATH, NETSEND, 'Remove', 's', stream)
