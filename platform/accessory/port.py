"""The device's I/O port with the accessory beside it. As a plain input the port sees the accessory's five pulses; as a
serial line it is a pty. The public methods of Port answer on /run/accessory/control, in the supervisor's manner."""

import asyncio
import collections
import contextlib
import ctypes
import fcntl
import grp
import json
import os
import pathlib
import random
import socket
import termios
import time
import tty

from accessory import codec, image, remote
from accessory.controller import CLICK_TAGS, IDENTIFIER, LEDS, STATUS, Controller, clicks_in, command_of

TTY = pathlib.Path('/dev/tty-io')
INTERRUPT = '/sys/class/gpio/gpio17/value'
SYSTEM_CONFIGURATION = '/etc/dovedez/system'
EDGES = [0, 0.1263, 0.25, 0.3765, 0.5, 0.6265, 0.75, 0.8765, 1, 1.1263]
IN_CLOSE, IN_MOVED_TO = 0x18, 0x80


def watch(path, mask, then):
    """Returns the descriptor, which ends the watch."""
    libc = ctypes.CDLL(None, use_errno=True)
    events = libc.inotify_init1(os.O_CLOEXEC)
    if libc.inotify_add_watch(events, str(path).encode(), mask) < 0:
        raise OSError(ctypes.get_errno(), os.strerror(ctypes.get_errno()), path)
    asyncio.get_running_loop().add_reader(events, lambda: os.read(events, 4096) and then())
    return events


async def supervisor(do, **arguments):
    await asyncio.to_thread(remote.ask, remote.connected('/run/site/control'), do, **arguments)


class Pty:
    """Holds the slave end open too, or reading would fail between two programs."""

    def __init__(self, take):
        self._master, self._slave = os.openpty()
        os.set_blocking(self._master, False)
        tty.setraw(self._slave)
        os.fchown(self._slave, -1, grp.getgrnam('dialout').gr_gid)
        os.fchmod(self._slave, 0o660)
        name = os.readlink(f'/proc/self/fd/{self._slave}')
        # On a real tty a program's claim ends with its close.
        self._closes = watch(name, IN_CLOSE, lambda: fcntl.ioctl(self._slave, termios.TIOCNXCL))
        asyncio.get_running_loop().add_reader(self._master, self._read, take)
        TTY.symlink_to(name)

    def _read(self, take):
        with contextlib.suppress(BlockingIOError):  # the program may have flushed it
            take(os.read(self._master, 4096))

    def write(self, data):
        with contextlib.suppress(BlockingIOError):  # nobody reads: a line doesn't wait
            os.write(self._master, data)

    def close(self):
        TTY.unlink()
        for descriptor in self._closes, self._master, self._slave:
            asyncio.get_running_loop().remove_reader(descriptor)
            os.close(descriptor)


class Port:
    def __init__(self):
        self._controller, self._plugged, self._pty, self._pulses = Controller('1.0.0'), False, None, None
        self._unread, self._frames = b'', asyncio.Queue()
        self._requests, self._delivered = collections.Counter(), collections.deque(maxlen=100_000)
        self.mend()
        # The FIFO is never empty, as a sysfs file is always readable; every write is an edge.
        self._interrupt = os.open(INTERRUPT, os.O_RDWR)
        os.write(self._interrupt, b'1')
        TTY.unlink(missing_ok=True)

    # The hand

    def plug(self):
        if not self._plugged:
            self._plugged = True
            self._controller.restart()
            self._pulse_or_not()

    def unplug(self):
        self._plugged = False
        self._pulse_or_not()

    def click(self, *buttons):
        """Several: together."""
        if not set(buttons) <= set(CLICK_TAGS):
            raise ValueError(f'the buttons are {", ".join(CLICK_TAGS)}')
        if not self._plugged or self._controller.running != 'application':
            raise ValueError('its application does not run')
        self._controller.click(buttons)
        os.write(self._interrupt, b'1')
        os.read(self._interrupt, 1)

    def state(self):
        controller = self._controller
        version, _, _, whole = image.examine(controller.flash) or [None] * 4
        return {'running': controller.running if self._plugged else None, 'version': version if whole else None,
                'leds': [led for bit, led in enumerate(LEDS) if controller.led_field >> bit & 1],
                'pwm_pulse': controller.pwm_pulse, 'erases': controller.erases, 'rows_written': controller.rows_written,
                'requests': self._requests}

    def flash(self):
        """In hexadecimal, without the erased rest."""
        return self._controller.flash.rstrip(b'\xFF').hex()

    def delivered(self):
        """The clicks whose answers went out whole."""
        return list(self._delivered)

    def replace(self, version='1.0.0', hwid='9BA'):
        """Another accessory, with this application in its flash."""
        self._controller = Controller(version)
        self._controller.hwid = hwid
        self._requests.clear()
        self._delivered.clear()

    # What goes wrong

    def fault(self, command, what, row=None, times=1):
        """The next requests of this name, or for this row. `what`: "lose_request", "lose", "break", "delay" (the
        last three to the answer), "unplug" (before the answer), "skip" (not done, and answered with nothing), or a
        status to answer with."""
        self._faults.append({'command': command, 'what': what, 'row': row, 'times': times})

    def line(self, share=0, delay=1, seed=0):
        """This share of all frames, in both directions, is lost, broken, or late by `delay` seconds."""
        self._share, self._delay, self._chance = share, delay, random.Random(seed)

    def noise(self, count):
        self._pty.write(self._chance.randbytes(count))

    def mend(self):
        self._faults = []
        self.line()

    # The device

    def configure(self, serial):
        if serial and not self._pty:
            self._pty = Pty(self._take)
        elif self._pty and not serial:
            self._pty.close()
            self._pty = None
        self._pulse_or_not()

    def _pulse_or_not(self):
        if self._pulses:
            self._pulses.cancel()
        self._pulses = asyncio.create_task(self._pulse()) if self._plugged and not self._pty else None

    async def _pulse(self):
        await asyncio.sleep(1.5)
        while True:
            start = time.time()
            for number, edge in enumerate(EDGES):
                await asyncio.sleep(start + edge - time.time())
                await supervisor('event', event={'Timestamp': f'{start + edge:.6f}', 'topic2': 'Port', 'port': '1',
                                                 'state (Active)': str(1 - number % 2)})
            await asyncio.sleep(start + 120 - time.time())

    def _take(self, data):
        *bodies, self._unread = (self._unread + data).split(codec.DELIMITER)
        for body in filter(None, bodies):
            self._frames.put_nowait(body)

    def _fate(self):
        return self._chance.choice(['lose', 'break', 'delay']) if self._chance.random() < self._share else None

    def _planned_fate(self, request):
        for fault in self._faults:
            if fault['times'] and fault['command'] == command_of(request) and fault['row'] in (None, request.get(3)):
                fault['times'] -= 1
                return fault['what']
        return None

    def _broken(self, frame):
        while True:
            body = bytearray(frame[1:-1])
            body[self._chance.randrange(len(body))] ^= 1 << self._chance.randrange(8)
            if codec.DELIMITER not in body and codec.unframe(body) is None:
                return codec.DELIMITER + body + codec.DELIMITER

    async def _answer_frames(self):
        """One after the other: what is late holds up what follows it."""
        while True:
            payload, fate = codec.unframe(await self._frames.get()), self._fate()
            if fate == 'delay':
                await asyncio.sleep(self._delay)
            if self._plugged and payload is not None and fate not in ('lose', 'break'):
                await self._answer(codec.decode(codec.decode(payload).get(2, b'')))

    async def _answer(self, request):
        self._requests[command_of(request)] += 1
        fate = self._planned_fate(request) or self._fate()
        if fate == 'lose_request':
            return
        if isinstance(fate, int):
            answer = {STATUS: fate, IDENTIFIER: request.get(3, 0)}
        else:
            answer = {} if fate == 'skip' else self._controller.answer(request)
        if fate == 'delay':
            await asyncio.sleep(self._delay)
        elif fate == 'unplug':
            self.unplug()
        if answer is None or fate == 'lose' or not self._plugged or not self._pty:
            return
        frame = codec.frame(codec.encode({1: answer}))
        self._pty.write(self._broken(frame) if fate == 'break' else frame)
        if fate != 'break':
            self._delivered += clicks_in(answer)

    async def _obey(self, reader, writer):
        while line := await reader.readline():
            request = json.loads(line)
            try:
                answer = {'result': getattr(self, request.pop('do'))(*request.pop('arguments', []), **request)}
            except Exception as error:
                answer = {'error': f'{type(error).__name__}: {error}'}
            writer.write(json.dumps(answer).encode() + b'\n')
        writer.close()


async def follow_configuration():
    """As the device does, starts the unit that applies a new one."""
    changed = asyncio.Event()
    watch(SYSTEM_CONFIGURATION, IN_MOVED_TO, changed.set)
    if os.listdir(SYSTEM_CONFIGURATION):
        changed.set()
    with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM) as notices:
        notices.sendto(b'READY=1', os.environ['NOTIFY_SOCKET'])
    while await changed.wait():
        changed.clear()
        await supervisor('start', name='rozivuze.service')


async def main():
    port = Port()
    await asyncio.start_unix_server(port._obey, remote.CONTROL)
    await asyncio.gather(port._answer_frames(), follow_configuration())


if __name__ == '__main__':
    asyncio.run(main())
