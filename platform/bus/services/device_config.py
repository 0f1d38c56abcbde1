"""The device's configuration service, as the receiver of its units' changes: see site.calls('Notify')."""

from frame import Service, method


class DeviceConfig(Service):
    NAME = 'com.dizo.DeviceConfig1'
    PATH = '/com/dizo/DeviceConfig1/Notification'

    @method('Notify', 's', interface='com.dizo.DeviceConfig1.Notification1')
    def notify(self, _, notification):
        """Nothing here reads the unit again."""
