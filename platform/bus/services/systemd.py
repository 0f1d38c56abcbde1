"""The supervisor's face on the bus: the units' states and status texts, and activation by a call."""

import re

from dbus_next import Variant
from frame import Service, method

MANAGER, UNIT = 'org.freedesktop.systemd1.Manager', 'org.freedesktop.systemd1.Service'


class Systemd(Service):
    NAME = 'org.freedesktop.systemd1'

    def __init__(self, site):
        super().__init__(site)
        site.manager.on_status = self._status_changed
        for name in site.manager.installed('*.service'):
            self._status_changed(name, '')

    async def connected(self):
        await self.ask_bus('AddMatch', "sender='org.freedesktop.DBus',member='NameOwnerChanged'")

    def heard(self, signal):
        if signal.sender != 'org.freedesktop.DBus':
            return
        if signal.member == 'NameOwnerChanged':
            self.site.manager.name_changed(signal.body[0], owned=bool(signal.body[2]))
        elif signal.member == 'ActivationRequest':
            self.site.manager.begin_start(signal.body[0])

    def _status_changed(self, name, text):
        path = f'{self.PATH}/unit/' + re.sub('[^A-Za-z0-9]', lambda sign: f'_{ord(sign[0]):02x}', name)
        self.objects.setdefault(path, {UNIT: {'StatusText': Variant('s', '')}})
        self.set_property(path, UNIT, 'StatusText', text)

    @method('Subscribe', interface=MANAGER)
    def subscribe(self, _):
        """Changes are told anyway."""

    @method('ListUnitsByNames', 'as', 'a(ssssssouso)', MANAGER)
    def list_units(self, _, names):
        def states(name):
            try:
                return 'loaded', self.site.manager.get(name).state
            except FileNotFoundError:
                return 'not-found', 'inactive'
        return [[name, '', *states(name), '', '', '/', 0, '', '/'] for name in names]
