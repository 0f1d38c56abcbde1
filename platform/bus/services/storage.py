"""Hands out areas of the memory card."""

from frame import Service, method


class Storage(Service):
    NAME = 'com.dizo.Storage'

    @method('SetupStorage', 'sssb', 's')
    def set_up(self, _, disk, area, *__):
        return self.site.card.set_up(disk, area)

    @method('ReleaseStorage', 'sss')
    def release(self, _, __, area, ___):
        self.site.card.release(area)

    @method('ReadWriteFailure', 's')
    def failure(self, *_):
        """Only noted."""
