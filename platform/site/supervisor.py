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

import private_machine
from device_bus import DeviceBus
from memory_card import Events, MemoryCard
from processes import ENDING_SIGNALS, Processes
from service import Listener, Service
from units import Unit


class Manager:
    """The units of the site, by name; read when they are first asked for."""

    def __init__(self, folders, log, environment):
        self.folders, self._log, self._environment = folders, log, environment
        self._units, self._processes, self._jobs = {}, Processes(), set()

    def get(self, name):
        if name not in self._units:
            unit = Unit(name, self.folders)
            service = name.replace('.socket', '.service')
            if name.endswith('.socket'):
                self._units[name] = Listener(unit, lambda: self.begin_start(service))
            else:
                socket = name.replace('.service', '.socket')
                listener = self.get(socket) if any((folder / socket).exists() for folder in self.folders) else None
                log = f'{self._log}/{name}.log'
                self._units[name] = Service(unit, listener, self._processes, self._environment, log)
        return self._units[name]

    def boot_list(self, folder):
        """The services whose program is there, each after its socket; templates wait to be asked for."""
        found = []
        for path in sorted(folder.glob('*.service')):
            if '@' not in path.name and os.access(Unit(path.name, self.folders).words('ExecStart')[0], os.X_OK):
                found += [name for name in (path.with_suffix('.socket').name, path.name) if (folder / name).exists()]
        return found

    async def start(self, *names):
        """All of them side by side, each after those that its unit names."""
        units = [self.get(name) for name in names]

        async def start_one(unit):
            if isinstance(unit, Service):
                for other in unit.unit.words('After'):
                    if other in names:
                        await self._units[other].settled.wait()
            await unit.start()
        await asyncio.gather(*map(start_one, units))

    async def stop(self, *names):
        await asyncio.gather(*(self.get(name).stop() for name in names))

    async def stop_all(self):
        surroundings = {path.name for path in (HERE / 'units').iterdir()}
        await self.stop(*(name for name in self._units if name not in surroundings))
        await self.stop(*(name for name in self._units if name in surroundings))

    def states(self):
        return {name: {'state': unit.state, 'pid': getattr(unit, 'pid', None), 'starts': getattr(unit, 'starts', 0)}
                for name, unit in self._units.items()}

    async def run(self, words, folder, output):
        _, end = self._processes.spawn(words, self._environment, folder, output)
        return await end

    # For the bus: the reply doesn't wait for the unit.
    def begin_start(self, name):
        self._begin(self.get(name).start())

    def begin_stop(self, name):
        self._begin(self.get(name).stop())

    def _begin(self, job):
        task = asyncio.create_task(job)
        self._jobs.add(task)
        task.add_done_callback(self._jobs.discard)

    def list_units(self, names):
        def row(name):
            try:
                return name, '', 'loaded', self.get(name).state, ''
            except FileNotFoundError:
                return name, '', 'not-found', 'inactive', ''
        return [[*row(name), '', '/', 0, '', '/'] for name in names]


class Supervisor:
    def __init__(self, settings):
        self._site = pathlib.Path(settings['directory'])
        build = pathlib.Path(settings['build'])
        environment = {'PATH': '/usr/bin:/usr/sbin', 'LANG': 'C.UTF-8', 'LD_LIBRARY_PATH': f'{build}/lib',
                       **settings['environment']}
        packaging, further = SOURCE / 'packaging/systemd', [pathlib.Path(folder) for folder in settings['units']]
        self._folders = [packaging, *further]
        self._manager = Manager([packaging, HERE / 'units', *further], self._site / 'log', environment)
        self._events = Events()
        self._card = MemoryCard(self._site / 'card', self._events)
        self._bus = DeviceBus(self._card, self._manager)
        self._programs = settings['programs']
        self._ended = asyncio.Event()

    async def live(self):
        loop = asyncio.get_running_loop()
        for number in ENDING_SIGNALS:
            loop.add_signal_handler(number, self._ended.set)
        await asyncio.start_unix_server(self._events.serve, '/run/site/events')
        bus = asyncio.create_task(self._bus.run())
        manager = self._manager
        await manager.start(*manager.boot_list(HERE / 'units'))
        try:
            await asyncio.wait_for(self._bus.ready.wait(), 30)
        except asyncio.TimeoutError:
            sys.exit(f'The bus does not answer: see {self._site}/log/dbus.service.log')
        if self._programs is None:
            self._programs = [name for folder in self._folders for name in manager.boot_list(folder)]
        await manager.start(*self._programs)
        await asyncio.start_unix_server(self._serve, '/run/site/control')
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

    async def run(self, words, folder, output):
        """A command on the site's machine; returns its exit code."""
        return await self._manager.run(words, folder, output)

    def fault(self, method, **fault):
        """The next calls of a bus method go as `fault` says; nothing in it mends the method."""
        self._bus.faults.pop(method, None)
        if fault:
            self._bus.faults[method] = fault

    def calls(self):
        return self._bus.calls

    def emit(self, path, interface, member, texts):
        self._bus.emit(path, interface, member, *texts)

    def insert_card(self, megabytes=None):
        self._card.insert(megabytes)

    def pull_card(self):
        self._card.pull()

    def event(self, event):
        self._events.send(event)


async def main():
    settings = json.loads(sys.argv[1])
    private_machine.enter(settings['directory'], SOURCE, settings['path'], settings['port'])
    os.makedirs('/run/site/notify')
    await Supervisor(settings).live()


if __name__ == '__main__':
    asyncio.run(main())
