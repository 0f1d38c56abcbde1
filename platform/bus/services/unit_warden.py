"""Starts and stops units for those who may not; the reply doesn't wait for the unit."""

from frame import Service, method


class UnitWarden(Service):
    NAME = 'com.dizo.UnitWarden'

    @method('StartService', 's')
    def start(self, _, name):
        self.site.manager.begin_start(name)

    @method('StopService', 's')
    def stop(self, _, name):
        self.site.manager.begin_stop(name)
