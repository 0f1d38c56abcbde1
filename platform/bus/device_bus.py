"""The device's D-Bus services that this system calls, on one connection.

com.dizo.MixDesk hands a loopback of the sound card to every source; com.dizo.Storage hands out the memory card;
com.dizo.UnitWarden starts and stops units, which org.freedesktop.systemd1 lists. What a test wants otherwise stands in
`faults`: method name -> {"delay": seconds, "error": text, "reply": value, "times": how often}. `calls` keeps what was
called.
"""

import asyncio
import json

from dbus_next import Message, MessageFlag, MessageType
from dbus_next.aio import MessageBus

NAMES = ['com.dizo.MixDesk', 'com.dizo.Storage', 'com.dizo.UnitWarden', 'org.freedesktop.systemd1']
LOOPBACKS = 8  # the sound card's subdevices, one for each source; /etc/asound.conf names them


class Refused(Exception):
    """Becomes a D-Bus error with this text."""


class MixDesk:
    def __init__(self):
        self.owner, self.sources = '', {}

    def register(self, text):
        name = json.loads(text)['Name']
        free = [number for number in range(LOOPBACKS) if number not in self.sources.values()]
        if name not in self.sources and not free:
            return json.dumps({'error': 'Too many sources.'})
        self.sources.setdefault(name, free[0] if free else None)
        return json.dumps({'SinkAlsaDevice': f'loopback{self.sources[name]}'})

    def unregister(self, text):
        if self.sources.pop(json.loads(text)['Name'], None) is None:
            return json.dumps({'error': 'Failed to unregister source.'})
        return json.dumps({'status': 'ok'})

    def take_ownership(self, _):
        self.owner = 'zuzov-idiz'
        return json.dumps({'status': 'ok'})

    def remove_ownership(self, _):
        self.owner = ''
        return json.dumps({'status': 'ok'})

    def device_info(self, _):
        return json.dumps({'Manager': self.owner})


class DeviceBus:
    """`card` and `manager` do what the calls ask for."""

    def __init__(self, card, manager):
        self.faults, self.calls, self.ready = {}, [], asyncio.Event()
        self._bus, self._answers = None, set()
        desk = MixDesk()
        # (interface, method): signature of its arguments and of its reply, and who answers
        self._methods = {
            ('com.dizo.MixDesk', 'GetDeviceInfo'): ('s', 's', desk.device_info),
            ('com.dizo.MixDesk', 'TakeOwnership'): ('s', 's', desk.take_ownership),
            ('com.dizo.MixDesk', 'RemoveOwnership'): ('s', 's', desk.remove_ownership),
            ('com.dizo.MixDesk.Application', 'Register'): ('s', 's', desk.register),
            ('com.dizo.MixDesk.Application', 'Unregister'): ('s', 's', desk.unregister),
            ('com.dizo.Storage', 'SetupStorage'): ('sssb', 's', card.set_up),
            ('com.dizo.Storage', 'ReleaseStorage'): ('sss', '', card.release),
            ('com.dizo.Storage', 'ReadWriteFailure'): ('s', '', lambda _: None),
            ('com.dizo.UnitWarden', 'StartService'): ('s', '', manager.begin_start),
            ('com.dizo.UnitWarden', 'StopService'): ('s', '', manager.begin_stop),
            ('org.freedesktop.systemd1.Manager', 'ListUnitsByNames'): ('as', 'a(ssssssouso)', manager.list_units),
        }

    async def run(self):
        """Stays on the bus, also when that is started again."""
        while True:
            try:
                self._bus = await MessageBus('unix:path=/run/dbus/system_bus_socket').connect()
                self._bus.add_message_handler(self._take)
                for name in NAMES:
                    await self._bus.request_name(name)
                self.ready.set()
                await self._bus.wait_for_disconnect()
            except (OSError, EOFError):
                pass
            self.ready.clear()
            await asyncio.sleep(0.1)

    def emit(self, path, interface, member, *texts):
        self._bus.send(Message.new_signal(path, interface, member, 's' * len(texts), list(texts)))

    def _take(self, message):
        method = self._methods.get((message.interface, message.member))
        if message.message_type != MessageType.METHOD_CALL or not method or message.signature != method[0]:
            return False
        answer = asyncio.create_task(self._answer(self._bus, message, *method[1:]))
        self._answers.add(answer)
        answer.add_done_callback(self._answers.discard)
        return True

    async def _answer(self, bus, message, signature, function):
        self.calls.append([message.member, *message.body])
        fault = self.faults.get(message.member, {})
        if 'times' in fault:
            fault['times'] -= 1
            if fault['times'] == 0:
                del self.faults[message.member]
        await asyncio.sleep(fault.get('delay', 0))
        try:
            if 'error' in fault:
                raise Refused(fault['error'])
            value = fault['reply'] if 'reply' in fault else function(*message.body)
            reply = Message.new_method_return(message, signature, [value] if signature else [])
        except Exception as error:  # whatever it is, the caller hears of it at once
            reply = Message.new_error(message, 'com.dizo.Error.Failed', str(error))
        if not message.flags & MessageFlag.NO_REPLY_EXPECTED:
            bus.send(reply)
