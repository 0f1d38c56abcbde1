"""What every stand-in service stands on: a connection of its own with its name, methods, objects and signals.

    class Clock(Service):                      # in services/clock.py
        NAME = 'com.dizo.Clock'                # its path and interface follow from it, unless it says otherwise

        @method('Now', 's', 'xb')
        def now(self, call, zone):             # may be a coroutine; several results are a tuple
            raise Refused('No such zone.', 'com.dizo.Clock.Error.Zone')

Descriptors that come are numbers, open until the method ends; those that go are open files, closed once they are sent.
A test calls any other public method with `site.service('clock', 'method', ...)`, also `leave` and `come_back`.
"""

import asyncio
import contextlib
import inspect
import os
import select

from dbus_next import Message, MessageFlag, MessageType, Variant
from dbus_next.aio import MessageBus

ADDRESS = 'unix:path=/run/dbus/system_bus_socket'
PROPERTIES, OBJECT_MANAGER = 'org.freedesktop.DBus.Properties', 'org.freedesktop.DBus.ObjectManager'


class Refused(Exception):
    """Becomes a D-Bus error."""

    def __init__(self, text, name='com.dizo.Error.Failed'):
        super().__init__(text)
        self.name = name


def method(member, takes='', gives='', interface=None):
    def mark(function):
        function.bus_method = interface, member, takes, gives
        return function
    return mark


def plain(value):
    """What came over the bus, as JSON can carry it."""
    if isinstance(value, Variant):
        return plain(value.value)
    if isinstance(value, dict):
        return {key: plain(member) for key, member in value.items()}
    return [plain(item) for item in value] if isinstance(value, (list, tuple, bytes)) else value


class _PatientSocket:
    """dbus-next takes a full socket for a broken one."""

    def __init__(self, socket):
        self._socket = socket

    def __getattr__(self, name):
        select.select([], [self._socket], [])
        return getattr(self._socket, name)


class Service:
    NAME = None
    PATH = None  # where its methods answer, beside all its objects
    MANAGER = None  # the path of its object manager, if it has one

    def __init__(self, site):
        """`site` has `manager`, `card`, `events`, `services` (by their modules' names), `faults` and `calls`."""
        self.site, self.objects, self.ready = site, {}, asyncio.Event()
        self.PATH = self.PATH or '/' + self.NAME.replace('.', '/')
        self._bus, self._wanted, self._answers, self._methods = None, asyncio.Event(), set(), {}
        self._wanted.set()
        for _, function in inspect.getmembers(type(self), lambda member: hasattr(member, 'bus_method')):
            interface, member, takes, gives = function.bus_method
            self._methods[interface or self.NAME, member, takes] = gives, function

    # Its life

    async def run(self):
        """Stays on the bus, also when that is started again."""
        while await self._wanted.wait():
            with contextlib.suppress(OSError, EOFError):
                bus = await MessageBus(ADDRESS, negotiate_unix_fd=True).connect()
                bus._writer.sock = _PatientSocket(bus._sock)
                bus.add_message_handler(self._take)
                self._bus = bus
                await self.connected()
                await bus.request_name(self.NAME)
                self.ready.set()
                await bus.wait_for_disconnect()
            self._bus = None
            self.ready.clear()
            await asyncio.sleep(0.02)

    async def connected(self):
        """Before it takes its name."""

    def heard(self, signal):
        """A signal that was sent to it, or that it has a match for."""

    async def leave(self):
        """As if its process had ended, but its state stays."""
        await self.ready.wait()
        self._wanted.clear()
        self._bus.disconnect()
        while self._bus:
            await asyncio.sleep(0.005)

    async def come_back(self):
        self._wanted.set()
        await self.ready.wait()

    # What it says

    def signal(self, path, interface, member, signature='', *values):
        if self._bus:
            self._bus.send(Message.new_signal(path, interface, member, signature, list(values)))

    async def ask_bus(self, member, text):
        """A method of the bus daemon."""
        daemon = 'org.freedesktop.DBus'
        reply = await self._bus.call(Message(daemon, '/', daemon, member, signature='s', body=[text]))
        if reply.message_type == MessageType.ERROR:
            raise Refused(reply.body[0], reply.error_name)
        return reply.body[0] if reply.body else None

    # Its objects

    def add_object(self, path, interfaces):
        """`interfaces`: {interface: {property: Variant}}; they join those that the object has."""
        self.objects.setdefault(path, {}).update(interfaces)
        if self.MANAGER:
            self.signal(self.MANAGER, OBJECT_MANAGER, 'InterfacesAdded', 'oa{sa{sv}}', path, interfaces)

    def remove_object(self, path):
        interfaces = self.objects.pop(path)
        if self.MANAGER:
            self.signal(self.MANAGER, OBJECT_MANAGER, 'InterfacesRemoved', 'oas', path, list(interfaces))

    def set_property(self, path, interface, name, value):
        """Keeps the property's type; a text for a byte array is encoded."""
        properties = self.objects[path][interface]
        signature = properties[name].signature
        properties[name] = Variant(signature, value.encode() if signature == 'ay' and isinstance(value, str) else value)
        self.signal(path, PROPERTIES, 'PropertiesChanged', 'sa{sv}as', interface, {name: properties[name]}, [])

    def property_written(self, path, interface, name, value):
        """A client's Set, with a value of the right type."""
        self.set_property(path, interface, name, value)

    @method('GetAll', 's', 'a{sv}', PROPERTIES)
    def _get_all(self, call, interface):
        if interface not in self.objects.get(call.path, {}):
            raise Refused(f'No interface {interface}.', 'org.freedesktop.DBus.Error.UnknownInterface')
        return self.objects[call.path][interface]

    @method('Get', 'ss', 'v', PROPERTIES)
    def _get(self, call, interface, name):
        if name not in self._get_all(call, interface):
            raise Refused(f'No property {name}.', 'org.freedesktop.DBus.Error.UnknownProperty')
        return self.objects[call.path][interface][name]

    @method('Set', 'ssv', '', PROPERTIES)
    def _set(self, call, interface, name, value):
        if value.signature != self._get(call, interface, name).signature:
            raise Refused(f'{name} has another type.', 'org.freedesktop.DBus.Error.InvalidArgs')
        return self.property_written(call.path, interface, name, value.value)

    @method('GetManagedObjects', '', 'a{oa{sa{sv}}}', OBJECT_MANAGER)
    def _managed_objects(self, call):
        if call.path != self.MANAGER:
            raise Refused('No object manager here.', 'org.freedesktop.DBus.Error.UnknownMethod')
        return {path: interfaces for path, interfaces in self.objects.items() if path != self.MANAGER}

    # How it answers

    def _take(self, message):
        if message.message_type == MessageType.SIGNAL:
            self.heard(message)
        found = self._methods.get((message.interface, message.member, message.signature))
        if message.message_type != MessageType.METHOD_CALL or not found:
            return False
        answer = asyncio.create_task(self._answer(self._bus, message, *found))
        self._answers.add(answer)
        answer.add_done_callback(self._answers.discard)
        return True

    def _fault(self, call):
        faults = self.site.faults
        key = next((key for key in (f'{call.interface}.{call.member}', call.member) if key in faults), None)
        fault = faults.get(key, {})
        if 'times' in fault:
            fault['times'] -= 1
            if fault['times'] == 0:
                del faults[key]
        return fault

    async def _answer(self, bus, call, gives, function):
        self.site.calls.append([call.member, *plain(call.body)])
        fault = self._fault(call)
        with contextlib.ExitStack() as descriptors:
            for number in call.unix_fds:
                descriptors.callback(os.close, number)
            await asyncio.sleep(fault.get('delay', 0))
            try:
                if 'error' in fault:
                    raise Refused(fault['error'], *([fault['name']] if 'name' in fault else []))
                if 'reply' in fault:
                    reply = self._reply(call, fault.get('signature', gives), fault['reply'], descriptors)
                else:
                    reply = self._reply(call, gives, await self._carry_out(call, function), descriptors)
                sent = None if call.flags & MessageFlag.NO_REPLY_EXPECTED else bus.send(reply)
            except Exception as error:  # whatever it is, the caller hears of it at once
                name = error.name if isinstance(error, Refused) else 'com.dizo.Error.Failed'
                sent = bus.send(Message.new_error(call, name, str(error)))
            if sent:
                with contextlib.suppress(Exception):
                    await asyncio.wait_for(sent, 10)

    async def _carry_out(self, call, function):
        if call.path not in (self.PATH, self.MANAGER) and call.path not in self.objects:
            raise Refused(f'No object {call.path}.', 'org.freedesktop.DBus.Error.UnknownObject')
        arguments = [call.unix_fds[value] if kind.token == 'h' else value
                     for kind, value in zip(call.signature_tree.types, call.body)]
        result = function(self, call, *arguments)
        return await result if inspect.iscoroutine(result) else result

    @staticmethod
    def _reply(call, signature, result, descriptors):
        reply = Message.new_method_return(call, signature)
        reply.unix_fds = []

        def sendable(value):
            if hasattr(value, 'fileno'):
                reply.unix_fds.append(descriptors.enter_context(value).fileno())
                return len(reply.unix_fds) - 1
            if isinstance(value, dict):
                return {key: sendable(member) for key, member in value.items()}
            return [sendable(item) for item in value] if isinstance(value, (list, tuple)) else value
        count = len(reply.signature_tree.types)
        reply.body = sendable([result] if count == 1 else result if count else [])
        return reply
