"""What systemd does for a service and its socket: the rules of the unit's file, applied to one process."""

import asyncio
import contextlib
import os
import pathlib
import signal
import socket
import sys

import accounts
from processes import kill_group

CLEAN_SIGNALS = signal.SIGHUP, signal.SIGINT, signal.SIGTERM, signal.SIGPIPE  # for a service they are a good end


class Listener:
    """A socket unit: holds the listening socket and starts the service when somebody knocks and it isn't running."""

    def __init__(self, unit, wanted):
        self.unit, self._path, self._wanted, self.socket = unit, unit.text('ListenStream'), wanted, None
        self._is_to_stop = False

    @property
    def state(self):
        return 'active' if self.socket else 'inactive'

    async def start(self):
        self._is_to_stop = False
        if self.socket:
            return
        os.makedirs(os.path.dirname(self._path), exist_ok=True)
        if os.path.exists(self._path):
            os.unlink(self._path)
        self.socket = socket.socket(socket.AF_UNIX)
        self.socket.bind(self._path)
        os.chown(self._path, accounts.user_id(self.unit.text('SocketUser', 'root')),
                 accounts.group_id(self.unit.text('SocketGroup', self.unit.text('SocketUser', 'root'))))
        os.chmod(self._path, int(self.unit.text('SocketMode', '666'), 8))
        self.socket.listen(128)
        self.watch(True)

    def watch(self, watch):
        if not self.socket:
            return
        loop = asyncio.get_running_loop()
        if watch and not self._is_to_stop:
            loop.add_reader(self.socket, self._knock)
        else:
            loop.remove_reader(self.socket)

    def expect_stop(self):
        """Its service stops first, and whoever knocks meanwhile must not bring that back."""
        self._is_to_stop = True
        self.watch(False)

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
    """`state` is what systemd calls the active state. A start ends when it is ready, or has ended before it was."""

    def __init__(self, unit, listener, manager):
        self.unit, self.name, self._listener, self._manager = unit, unit.name, listener, manager
        self.state, self.pid, self.starts = 'inactive', None, 0
        self._type, self._settled = unit.text('Type', 'simple'), asyncio.Event()
        self._life, self._stopping, self._deadline = None, asyncio.Event(), None

    async def start(self):
        if self._stopping.is_set() and self._life:
            await asyncio.shield(self._life)
        if not self._life or self._life.done():
            self._stopping.clear()
            self._settled.clear()
            self.state = 'activating'
            self._life = asyncio.create_task(self._live())
        await self._settled.wait()

    async def stop(self):
        if not self._life or self._life.done():
            return
        if not self._stopping.is_set():  # a second stop joins the first
            self._terminate()
        self._stopping.set()
        await asyncio.shield(self._life)

    def _terminate(self):
        if not self.pid:
            return
        self.state = 'deactivating'
        send = os.kill if self.unit.text('KillMode') == 'mixed' else os.killpg
        with contextlib.suppress(ProcessLookupError):
            send(self.pid, signal.SIGTERM)
        self._give(self.unit.seconds('TimeoutStopSec', 90), signal.SIGKILL, 'does not stop')

    def report_ready(self):
        if self.state == 'activating' and self.pid:
            self.state = 'active'
            self._settled.set()
            self._watch_for_life()

    def report_name_lost(self):
        """Of a service that is there for its name on the bus. It may be ending by itself, and have more to say."""
        if self.state == 'active':
            self._terminate()

    async def _live(self):
        if self._listener:
            self._listener.watch(False)
        succeeded = True
        while not self._stopping.is_set():
            code = await self._run()
            print(f'{self.name}: ended with {code}', file=sys.stderr)
            succeeded = code == 0 or str(code) in self.unit.words('SuccessExitStatus') or \
                (-code in CLEAN_SIGNALS and self._type != 'oneshot')
            again = self.unit.text('Restart', 'no')
            if self._stopping.is_set() or again == 'no' or (again == 'on-failure' and succeeded) or \
                    str(code) in self.unit.words('RestartPreventExitStatus'):
                break
            self.state = 'activating'
            self._settled.set()
            with contextlib.suppress(asyncio.TimeoutError):
                await asyncio.wait_for(self._stopping.wait(), self.unit.seconds('RestartSec', 0.1))
        if succeeded and self.unit.text('RemainAfterExit') == 'yes':
            self.state = 'active'
            self._settled.set()
            await self._stopping.wait()
        self.state = 'inactive' if succeeded or self._stopping.is_set() else 'failed'
        self._settled.set()
        if self._listener:
            self._listener.watch(True)

    async def _run(self):
        """Its commands in turn, until one fails that has no "-" before its path; the last one is the service."""
        self.starts += 1
        self._manager.on_status(self.name, '')
        *first, last = self.unit.commands('ExecStartPre') + self.unit.commands('ExecStart')
        for path, *arguments in first:
            self.pid, end = self._spawn([path.removeprefix('-'), *arguments])
            self._give(self.unit.seconds('TimeoutStartSec', 90), signal.SIGTERM, 'is not ready in time')
            code = await self._until(end)
            if (code != 0 and path[0] != '-') or self._stopping.is_set():
                return code
        return await self._serve(last)

    async def _serve(self, words):
        path = pathlib.Path('/run/site/notify', self.name)
        with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM | socket.SOCK_NONBLOCK) as notices:
            path.unlink(missing_ok=True)
            notices.bind(str(path))
            path.chmod(0o666)
            more = {}
            if watched := self.unit.seconds('WatchdogSec', None):
                more['WATCHDOG_USEC'] = str(int(watched * 1e6))
            if self._type == 'notify' or watched or self.unit.text('NotifyAccess'):
                more['NOTIFY_SOCKET'] = str(path)
            sockets = [self._listener.socket] if self._listener and self._listener.socket else []
            self.pid, end = self._spawn(words, more, sockets=sockets)
            self._give(self.unit.seconds('TimeoutStartSec', None if self._type == 'oneshot' else 90), signal.SIGTERM,
                       'is not ready in time')
            if after := self.unit.words('ExecStartPost'):
                self._spawn(after, group=self.pid)[1].add_done_callback(lambda _: self.report_ready())
            elif self._type in ('simple', 'exec'):
                self.report_ready()
            loop = asyncio.get_running_loop()
            loop.add_reader(notices, self._notice, notices)
            try:
                return await self._until(end)
            finally:
                loop.remove_reader(notices)

    def _spawn(self, words, more=(), **options):
        machine, unit = self._manager.machine, self.unit

        def prepare():
            os.umask(int(unit.text('UMask', '022'), 8))
            if machine.real_accounts and unit.text('User'):
                accounts.become(unit.text('User'), unit.text('Group'), unit.words('SupplementaryGroups'))
        if unit.text('X-RefusesRoot') and not machine.real_accounts:
            words = ['unshare', '--map-user=900', '--map-group=0', *words]
        environment = {**machine.environment, **dict(word.split('=', 1) for word in unit.words('Environment')),
                       **dict(more)}
        return self._manager.processes.spawn(words, environment, unit.text('WorkingDirectory', '/'),
                                             machine.directory / f'log/{self.name}.log', prepare=prepare, **options)

    async def _until(self, end):
        code = await end
        self._give(None)
        kill_group(self.pid, signal.SIGKILL)  # what it left behind
        self.pid = None
        return code

    def _notice(self, notices):
        for line in notices.recv(4096).decode().splitlines():
            if line.startswith('STATUS='):
                self._manager.on_status(self.name, line.removeprefix('STATUS='))
            elif line == 'READY=1' and self._type == 'notify':
                self.report_ready()
            elif line == 'WATCHDOG=1' and self.state == 'active':
                self._watch_for_life()

    def _watch_for_life(self):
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
