#!/usr/bin/python3 -B
"""From the accessory's interrupt to SingleClickedButton at a listener, and resident memory: `dovedez client` beside the
bare relay of click_relay.c, click by click in turn. This script is the accessory and the listener of both.

    bench/click.py
"""

import asyncio
import os
import pathlib
import select
import shutil
import statistics
import subprocess
import sys
import time
import tty

from dbus_next import Message
from dbus_next.aio import MessageBus

SOURCE = pathlib.Path(__file__).resolve().parent.parent
sys.path += [str(SOURCE / 'platform/site'), str(SOURCE / 'platform')]
from accessory import codec
from accessory.controller import Controller
from fittings.dovedez import FIRMWARE_VERSION
from local_site import Site

CLICKS = 500


class Host:
    """A program with an accessory of its own."""

    def __init__(self, words, tty_path, line_path):
        self.line, self.times, self._controller = os.open(line_path, os.O_RDWR), [], Controller(FIRMWARE_VERSION)
        self._master, slave = os.openpty()
        tty.setraw(slave)
        os.symlink(os.readlink(f'/proc/self/fd/{slave}'), tty_path)
        os.write(self.line, b'1')
        self.process = subprocess.Popen(words, stderr=subprocess.DEVNULL)
        self._serve(quiet=2)

    def _answer(self, request):
        return codec.frame(codec.encode({1: self._controller.answer(request)}))

    def _serve(self, quiet):
        while select.select([self._master], [], [], quiet)[0]:
            payload = codec.unframe(os.read(self._master, 4096)[1:-1])
            os.write(self._master, self._answer(codec.decode(codec.decode(payload).get(2, b''))))

    def click(self, bus):
        self._controller.running = 'application'
        self._controller.click(['mute'])
        answer = self._answer({})
        while select.select([bus], [], [], 0)[0]:
            os.read(bus, 65536)
        start = time.perf_counter()
        os.write(self.line, b'1')
        os.read(self._master, 4096)
        os.write(self._master, answer)
        assert select.select([bus], [], [], 10)[0], 'no signal'
        self.times.append(time.perf_counter() - start)
        self._serve(quiet=0.02)  # the LEDs' feedback

    def resident(self):
        status = pathlib.Path(f'/proc/{self.process.pid}/status').read_text()
        return int(status.split('VmRSS:')[1].split()[0]) / 1024


async def measure():
    """Inside the site. The loop isn't run again after the match, so the signals stay in the socket."""
    del os.environ['LD_PRELOAD']  # the site's sound card would count as their memory
    bus = await MessageBus('unix:path=/run/dbus/system_bus_socket').connect()
    daemon = 'org.freedesktop.DBus'
    await bus.call(Message(daemon, '/', daemon, 'AddMatch', signature='s', body=["member='SingleClickedButton'"]))
    of_relay = '/run/relay-tty', '/run/relay-line'
    os.mkfifo(of_relay[1])
    hosts = {'dovedez': Host(['dovedez', 'client'], '/dev/tty-io', '/sys/class/gpio/gpio17/value'),
             'relay': Host(['/run/click_relay', *of_relay], *of_relay)}
    for _ in range(CLICKS):
        for host in hosts.values():
            host.click(bus._fd)
    for name, host in hosts.items():
        tenths = statistics.quantiles(host.times, n=10)
        print(f'{name:8} median {1000 * tenths[4]:.2f} ms, fastest tenth {1000 * tenths[0]:.2f} ms, '
              f'resident {host.resident():.1f} MB')
        host.process.kill()


if sys.argv[1:]:
    asyncio.run(measure())
else:
    with Site(programs=[]) as site:
        shutil.copy(site.build / 'bench/click_relay', site.directory / 'run')
        subprocess.run(site.entered('/usr/bin/python3', '-B', pathlib.Path(__file__).resolve(), 'inside'), check=True)
