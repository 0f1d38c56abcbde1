"""The device's D-Bus services that this system calls: every module of services/, each with one `Service`.

What a test wants otherwise stands in `faults`: a method's name, or "interface.method" -> {"delay": seconds, "error":
text, "name": the error's, "reply": value, "signature": the reply's, "times": how often}. `calls` keeps what was called.
"""

import asyncio
import collections
import importlib
import pathlib

from frame import Service


class DeviceBus:
    """`manager`, `card` and `events` do what the calls ask for."""

    def __init__(self, manager, card, events):
        self.manager, self.card, self.events = manager, card, events
        self.faults, self.calls, self.services = {}, collections.deque(maxlen=100_000), {}
        for path in sorted((pathlib.Path(__file__).parent / 'services').glob('*.py')):
            module = importlib.import_module(f'services.{path.stem}')
            kinds = [kind for kind in Service.__subclasses__() if kind.__module__ == module.__name__]
            # Services that share their state share a module; the later ones go by their classes' names.
            for kind in kinds:
                self.services[path.stem if kind is kinds[0] else kind.__name__] = kind(self)

    async def run(self):
        await asyncio.gather(*(service.run() for service in self.services.values()))

    async def ready(self):
        for service in self.services.values():
            await service.ready.wait()
