"""The SIP service, as far as it hears whether the device is busy; the calls are only noted."""

from frame import Service, method


class SipCall(Service):
    NAME = 'com.dizo.SIPCall'

    @method('SetBusy')
    def set_busy(self, _):
        pass

    @method('SetAvailable')
    def set_available(self, _):
        pass
