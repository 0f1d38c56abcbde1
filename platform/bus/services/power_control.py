"""How the device is fed: the PoE class stands in the low four bits of "PsePoeClass"."""

from dbus_next import Variant
from frame import Service


class PowerControl(Service):
    NAME = 'com.dizo.PowerControl.Status'

    def __init__(self, site):
        super().__init__(site)
        self.add_object(self.PATH, {self.NAME: {'PsePoeClass': Variant('i', 0x14)}})
