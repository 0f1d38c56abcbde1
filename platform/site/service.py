"""What systemd does for a service and its socket: the rules of the unit's file, applied to one process."""

import asyncio
import os
import signal
import socket
import sys

from processes import kill_group


class Listener:
    """A socket unit: holds the listening socket and starts the service when somebody knocks and it isn't running."""

    def __init__(self, unit, wanted):
        self.name, self._path, self._wanted = unit.name, unit.text('ListenStream'), wanted
        self.socket, self.settled = None, asyncio.Event()

    @property
    def state(self):
        return 'active' if self.socket else 'inactive'

    async def start(self):
        if self.socket:
            return
        os.makedirs(os.path.dirname(self._path), exist_ok=True)
        if os.path.exists(self._path):
            os.unlink(self._path)
        self.socket = socket.socket(socket.AF_UNIX)
        self.socket.bind(self._path)
        os.chmod(self._path, 0o666)
        self.socket.listen(128)
        self.settled.set()
        self.watch(True)

    def watch(self, watch):
        if not self.socket:
            return
        loop = asyncio.get_running_loop()
        if watch:
            loop.add_reader(self.socket, self._knock)
        else:
            loop.remove_reader(self.socket)

    def _knock(self):
        self.watch(False)
        self._wanted()

    async def stop(self):
        if self.socket:
            self.watch(False)
            self.socket.close()
            os.unlink(self._path)
            self.socket = None


class Service:
    """`state` is what systemd calls the active state. `settled` is set once it is ready, or has ended before it was."""

    def __init__(self, unit, listener, processes, environment, log):
        self.unit, self.name, self._listener, self._processes, self._log = unit, unit.name, listener, processes, log
        self._environment = {**environment, **dict(word.split('=', 1) for word in unit.words('Environment'))}
        self.state, self.pid, self.starts = 'inactive', None, 0
        self.settled = asyncio.Event()
        self._life, self._stopping, self._deadline = None, asyncio.Event(), None

    async def start(self):
        if self._stopping.is_set() and self._life:
            await self._life
        if not self._life or self._life.done():
            self._stopping.clear()
            self.settled.clear()
            self._life = asyncio.create_task(self._live())
        await self.settled.wait()

    async def stop(self):
        if not self._life or self._life.done():
            return
        self._stopping.set()
        if self.pid:
            self.state = 'deactivating'
            kill_group(self.pid, signal.SIGTERM)
            self._give(self.unit.seconds('TimeoutStopSec', 90), signal.SIGKILL, 'does not stop')
        await self._life

    async def _live(self):
        if self._listener:
            self._listener.watch(False)
        code = 0
        while not self._stopping.is_set():
            code = await self._run()
            self.settled.set()
            print(f'{self.name}: ended with {code}', file=sys.stderr)
            again = self.unit.text('Restart', 'no')
            if self._stopping.is_set() or again == 'no' or (again == 'on-failure' and code == 0):
                break
            self.state = 'activating'
            try:
                await asyncio.wait_for(self._stopping.wait(), self.unit.seconds('RestartSec', 0.1))
                break
            except asyncio.TimeoutError:
                pass
        self.state = 'inactive' if code == 0 or self._stopping.is_set() else 'failed'
        self.settled.set()
        if self._listener:
            self._listener.watch(True)

    async def _run(self):
        """One process, from its start to its end."""
        path = f'/run/site/notify/{self.name}'
        with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM | socket.SOCK_NONBLOCK) as notices:
            if os.path.exists(path):
                os.unlink(path)
            notices.bind(path)
            environment = dict(self._environment)
            watched = self.unit.text('WatchdogSec')
            if watched:
                environment['WATCHDOG_USEC'] = str(int(float(watched) * 1e6))
            waits = self.unit.text('Type', 'simple') == 'notify'
            if waits or watched:
                environment['NOTIFY_SOCKET'] = path
            self.state = 'activating'
            self.starts += 1
            self.pid, end = self._processes.spawn(
                self.unit.words('ExecStart'), environment, self.unit.text('WorkingDirectory', '/'), self._log,
                [self._listener.socket] if self._listener and self._listener.socket else [])
            loop = asyncio.get_running_loop()
            if waits or 'ExecStartPost' in self.unit.settings:
                self._give(self.unit.seconds('TimeoutStartSec', 90), signal.SIGTERM, 'is not ready in time')
            else:
                self._ready()
            if 'ExecStartPost' in self.unit.settings:
                _, done = self._processes.spawn(
                    self.unit.words('ExecStartPost'), environment, output=self._log, group=self.pid)
                done.add_done_callback(lambda _: self.pid and self._ready())
            loop.add_reader(notices, self._notice, notices)
            try:
                return await end
            finally:
                loop.remove_reader(notices)
                self._give(None)
                kill_group(self.pid, signal.SIGKILL)  # what it left behind
                self.pid = None

    def _ready(self):
        self.state = 'active'
        self.settled.set()
        self._give(self.unit.seconds('WatchdogSec', None), signal.SIGABRT, 'gives no sign of life')

    def _notice(self, notices):
        for line in notices.recv(4096).decode().splitlines():
            if self._stopping.is_set():
                return
            if line == 'READY=1' and self.state == 'activating':
                self._ready()
            elif line == 'WATCHDOG=1' and self.state == 'active':
                self._give(self.unit.seconds('WatchdogSec', None), signal.SIGABRT, 'gives no sign of life')

    def _give(self, seconds, number=None, reason=None):
        """One deadline at a time: for its readiness, its next sign of life, or its end."""
        if self._deadline:
            self._deadline.cancel()
        self._deadline = None
        if seconds not in (None, float('inf')):
            self._deadline = asyncio.get_running_loop().call_later(seconds, self._late, number, reason)

    def _late(self, number, reason):
        print(f'{self.name}: {reason}, killed', file=sys.stderr)
        kill_group(self.pid, number)
