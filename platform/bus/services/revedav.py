"""The USB set-up service."""

from frame import Service, method


class RevEdav(Service):
    NAME = 'com.dizo.RevEdav'
    _enabled = True

    def set_enabled(self, enabled):
        self._enabled = enabled

    @method('EnabledGet', '', 'b')
    def enabled(self, _):
        return self._enabled
