"""Asks the I/O port's stand-in, or the supervisor, which listens in the same manner."""

import json
import socket

CONTROL = '/run/accessory/control'


class Refused(Exception):
    pass


def connected(path=CONTROL):
    control = socket.socket(socket.AF_UNIX)
    control.connect(path)
    return control


def ask(control, do, **request):
    """Uses the socket up."""
    with control, control.makefile('rw') as lines:
        lines.write(json.dumps({'do': do, **request}) + '\n')
        lines.flush()
        answer = json.loads(lines.readline())
    if 'error' in answer:
        raise Refused(answer['error'])
    return answer['result']


class Accessory:
    """The methods of port.Port: Accessory(site).click('mute'). Inside the site it needs no `site`."""

    def __init__(self, site=None):
        self._connect = (lambda: site.connect('accessory/control')) if site else connected

    def __getattr__(self, do):
        return lambda *arguments, **named: ask(self._connect(), do, arguments=arguments, **named)
