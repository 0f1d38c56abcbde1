"""The first process of a site: makes the machine look like the device, brings everything up, obeys /run/site/control.

Started by local_site.py with its settings as JSON. A request is one line {"do": name, ...arguments}, the answer one
line {"result": value} or {"error": text}; the names are the public methods of Supervisor.
"""

import asyncio
import json
import os
import pathlib
import signal
import sys

HERE = pathlib.Path(__file__).resolve().parent
SOURCE = HERE.parent.parent
sys.path.append(str(SOURCE / 'platform/bus'))

import accounts
import fittings
from device_bus import DeviceBus
from manager import Manager
from memory_card import Events, MemoryCard
from private_machine import Machine
from processes import ENDING_SIGNALS


class Supervisor:
    def __init__(self, machine):
        self._machine = machine
        further = map(pathlib.Path, machine.settings['units'])
        self._manager = Manager([SOURCE / 'packaging/systemd', HERE / 'units', *further], machine)
        self._events = Events()
        self._card = MemoryCard(machine.directory / 'card', self._events)
        self._bus = DeviceBus(self._manager, self._card, self._events)
        self._ended = asyncio.Event()

    async def live(self):
        loop = asyncio.get_running_loop()
        for number in ENDING_SIGNALS:
            loop.add_signal_handler(number, self._ended.set)
        await asyncio.start_unix_server(self._events.serve, '/run/site/events')
        os.chmod('/run/site/events', 0o666)
        await asyncio.start_unix_server(self._serve, '/run/site/control', limit=1 << 24)
        bus = asyncio.create_task(self._bus.run())
        manager, programs = self._manager, self._machine.settings['programs']
        await manager.start(*manager.wanted_by('basic.target'))
        try:
            await asyncio.wait_for(self._bus.ready(), 30)
        except asyncio.TimeoutError:
            sys.exit(f'The bus does not answer: see {self._machine.directory}/log/dbus.service.log')
        if programs is None:
            programs = manager.wanted_by('sockets.target', 'multi-user.target')
        await manager.start(*programs)
        os.write(1, b'up\n')
        await self._ended.wait()
        await manager.stop_all()
        bus.cancel()

    async def _serve(self, reader, writer):
        while line := await reader.readline():
            request = json.loads(line)
            try:
                result = getattr(self, request.pop('do'))(**request)
                answer = {'result': await result if asyncio.iscoroutine(result) else result}
            except Exception as error:
                answer = {'error': f'{type(error).__name__}: {error}'}
            writer.write(json.dumps(answer).encode() + b'\n')
        writer.close()

    def end(self):
        self._ended.set()

    async def start(self, name):
        await self._manager.start(name)

    async def stop(self, name):
        await self._manager.stop(name)

    def kill(self, name, number=signal.SIGKILL):
        os.kill(self._manager.get(name).pid, number)

    def states(self):
        return self._manager.states()

    def environment(self):
        """Of a command: that of the units, and the sound card."""
        return {**self._machine.environment, 'LD_PRELOAD': 'libsound_card.so', 'SOUND_CARD_DIR': '/run/sound',
                'ASAN_OPTIONS': 'verify_asan_link_order=0'}

    async def run(self, words, folder, output, user=None):
        """A command on the site's machine; returns its exit code. A `user` counts only with real accounts."""
        prepare = (lambda: accounts.become(user)) if user and self._machine.real_accounts else None
        return await self._manager.processes.spawn(words, self.environment(), folder, output, prepare=prepare)[1]

    def fault(self, method, **fault):
        """The next calls of a bus method go as `fault` says; nothing in it mends the method."""
        self._bus.faults.pop(method, None)
        if fault:
            self._bus.faults[method] = fault

    def calls(self):
        return list(self._bus.calls)

    def service(self, module, method, arguments, named):
        """A public method of one of the bus's services."""
        return getattr(self._bus.services[module], method)(*arguments, **named)

    def insert_card(self, megabytes=None):
        self._card.insert(megabytes)

    def pull_card(self):
        self._card.pull()

    def event(self, event):
        self._events.send(event)


async def main():
    machine = Machine(json.loads(sys.argv[1]), SOURCE)
    machine.enter()
    for prepare in fittings.each('prepare'):
        prepare(machine)
    machine.environment.update(machine.settings['environment'])
    await Supervisor(machine).live()


if __name__ == '__main__':
    asyncio.run(main())
