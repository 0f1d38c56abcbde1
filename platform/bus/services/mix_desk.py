"""The audio routing service: hands a loopback of the sound card to every source, and has one owner at a time."""

import json
import pathlib

from frame import Service, method

LOOPBACKS = 8  # the sound card's subdevices, one for each source; /etc/asound.conf names them
APPLICATION = 'com.dizo.MixDesk.Application'
OK = json.dumps({'status': 'ok'})


def refusal(text):
    return json.dumps({'error': text})


class MixDesk(Service):
    NAME = 'com.dizo.MixDesk'

    def __init__(self, site):
        super().__init__(site)
        self._owner, self._sources = '', {}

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
        return refusal('Failed to unregister source.') if self._sources.pop(json.loads(text)['Name'], None) is None else OK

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
