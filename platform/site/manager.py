"""The units of the site by name, and what they ask of each other."""

import asyncio
import os

from processes import Processes
from service import Listener, Service
from units import Unit


class Manager:
    """A unit is read when it is first asked for."""

    def __init__(self, folders, machine):
        self.machine, self.processes = machine, Processes()
        self.on_status = None  # hears a unit's name and its new status text
        self._folders, self._units, self._starting, self._jobs = folders, {}, {}, set()

    def installed(self, pattern):
        """Names of units; templates wait to be asked for."""
        return sorted({path.name for folder in self._folders for path in folder.glob(pattern) if '@.' not in path.name})

    def get(self, name):
        if name not in self._units:
            unit, stem = Unit(name, self._folders), name.rpartition('.')[0]
            if name.endswith('.socket'):
                self._units[name] = Listener(unit, lambda: self.begin_start(f'{stem}.service'))
            else:
                listener = self.get(f'{stem}.socket') if self.installed(f'{stem}.socket') else None
                self._units[name] = Service(unit, listener, self)
        return self._units[name]

    def wanted_by(self, *targets):
        """Those whose program is built."""
        def built(name):
            service = Unit(name.replace('.socket', '.service'), self._folders)
            return os.access(service.words('ExecStart')[0], os.X_OK)
        return [name for name in self.installed('*.s*[et]')
                if set(Unit(name, self._folders).words('WantedBy')) & set(targets) and built(name)]

    async def start(self, *names):
        """With all that they want, side by side; each after those before it that are starting too."""
        wanted = list(dict.fromkeys(names))
        for name in wanted:  # it grows
            unit = self.get(name).unit
            wanted += [other for other in unit.words('Requires') + unit.words('Wants')
                       if other not in wanted and self.installed(other)]
        for name in wanted:
            if name not in self._starting:
                self._starting[name] = asyncio.create_task(self._start(name))
        starts = [self._starting[name] for name in wanted]
        if starts:
            await asyncio.wait(starts)
        for start in starts:
            if not start.cancelled():  # by a stop
                start.result()

    async def _start(self, name):
        try:
            unit = self._units[name].unit
            await self.stop(*unit.words('Conflicts'), *self._naming(name, 'Conflicts'))
            for other in unit.words('After') + self._naming(name, 'Before'):
                if other in self._starting:
                    await asyncio.wait([self._starting[other]])
            await self._units[name].start()
        finally:
            if self._starting.get(name) is asyncio.current_task():
                del self._starting[name]

    async def stop(self, *names):
        """After those that can't be without them."""
        async def stop_one(name):
            if start := self._starting.pop(name, None):
                start.cancel()
            if name.endswith('.socket'):
                self.get(name).expect_stop()
            if needing := self._naming(name, 'Requires') + self._naming(name, 'PartOf'):
                await self.stop(*needing)
            await self.get(name).stop()
        await asyncio.gather(*map(stop_one, names))

    async def stop_all(self):
        ground = self.wanted_by('basic.target')
        await self.stop(*(name for name in self._units if name not in ground))
        await self.stop(*ground)

    def _naming(self, name, key):
        return [other for other, unit in self._units.items() if name in unit.unit.words(key)]

    def states(self):
        return {name: {'state': unit.state, 'pid': getattr(unit, 'pid', None), 'starts': getattr(unit, 'starts', 0)}
                for name, unit in self._units.items()}

    # For the bus, which doesn't wait.

    def begin_start(self, name):
        self.get(name)
        self._begin(self.start(name))

    def begin_stop(self, name):
        self.get(name)
        self._begin(self.stop(name))

    def name_changed(self, bus_name, owned):
        for service in self._units.values():
            if service.unit.text('Type') == 'dbus' and service.unit.text('BusName') == bus_name:
                service.report_ready() if owned else service.report_name_lost()

    def _begin(self, job):
        task = asyncio.create_task(job)
        self._jobs.add(task)
        task.add_done_callback(self._jobs.discard)
