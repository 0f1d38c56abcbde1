"""The I/O port daemon, as far as others' ports go. It keeps them when their provider goes, and over its own restart."""

from frame import Refused, Service, method


class Vodede(Service):
    NAME = 'com.dizo.DIZozerud.State'

    def __init__(self, site):
        super().__init__(site)
        self._ports = {0: {'name': 'Port 1', 'provider': {}}}

    def ports(self):
        return self._ports

    @method('GetPortProps', '', 'ia(sibbbba(sb))')
    def port_props(self, _):
        props = [[port['name'], index, False, True, False, False, [['virtual', bool(port['provider'])]]]
                 for index, port in self._ports.items()]
        return len(props), props

    @method('CreatePort', 'ubbbbbbsssa(suu)a(sss)')
    def create_port(self, _, index, *arguments):
        if index in self._ports:
            raise Refused(f'Port {index} exists.')
        self._ports[index] = {'name': arguments[6], 'provider': {key: value for _, key, value in arguments[10]}}

    @method('DeletePort', 'u')
    def delete_port(self, _, index):
        if not self._ports.pop(index, None):
            raise Refused(f'No port {index}.')
