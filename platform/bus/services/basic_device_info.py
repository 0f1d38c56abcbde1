"""What the device is."""

from dbus_next import Variant
from frame import Service, method


class BasicDeviceInfo(Service):
    NAME = 'com.dizo.BasicDeviceInfo1'

    def __init__(self, site):
        super().__init__(site)
        self._facts = {'HardwareID': '7A1', 'SerialNumber': '020000000001'}
        self.add_object(self.PATH, {'com.dizo.Configuration.Legacy': {'Soc': Variant('s', 'i.MX8MM')}})

    @method('Get', 'as', 'a{ss}')
    def get(self, _, names):
        return {name: self._facts[name] for name in names if name in self._facts}
