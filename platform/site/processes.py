"""Starts programs and tells when they end; there is one of it in the supervisor, the first process of the machine."""

import asyncio
import contextlib
import fcntl
import os
import signal

ENDING_SIGNALS = signal.SIGTERM, signal.SIGINT  # the supervisor ends on them


class Processes:
    def __init__(self):
        self._ends = {}
        asyncio.get_running_loop().add_signal_handler(signal.SIGCHLD, self._reap)

    def spawn(self, words, environment, folder='/', output=os.devnull, sockets=(), group=0, prepare=None):
        """Returns the process id and a future of its exit code (negative: the signal). `sockets` become 3, 4, ...;
        `group` is the process group to join, by default a new one; `prepare` runs in the child, before its program."""
        # Until its exec the child has our handlers, which would tell our loop of a signal that was meant for it.
        mask = signal.pthread_sigmask(signal.SIG_BLOCK, ENDING_SIGNALS)
        pid = os.fork()
        if pid == 0:
            for number in ENDING_SIGNALS:
                signal.signal(number, signal.SIG_DFL)
        signal.pthread_sigmask(signal.SIG_SETMASK, mask)
        if pid == 0:
            try:
                os.setpgid(0, group)
                self._become(words, environment, folder, output, sockets, prepare)
            except BaseException as error:
                os.write(2, f'{words[0]}: {error}\n'.encode())
            finally:
                os._exit(203)
        with contextlib.suppress(OSError):
            os.setpgid(pid, group)  # whoever of both comes first
        self._ends[pid] = asyncio.get_running_loop().create_future()
        return pid, self._ends[pid]

    @staticmethod
    def _become(words, environment, folder, output, sockets, prepare):
        os.dup2(os.open(os.devnull, os.O_RDONLY), 0)
        log = os.open(output, os.O_WRONLY | os.O_CREAT | os.O_APPEND, 0o644)
        os.dup2(log, 1)
        os.dup2(log, 2)
        for number, socket in enumerate([fcntl.fcntl(socket, fcntl.F_DUPFD_CLOEXEC, 100) for socket in sockets], 3):
            os.dup2(socket, number)
        if sockets:
            environment = {**environment, 'LISTEN_PID': str(os.getpid()), 'LISTEN_FDS': str(len(sockets))}
        if prepare:
            prepare()
        os.chdir(folder)
        os.execvpe(words[0], words, environment)

    def _reap(self):
        """Takes in orphans too: they are given to the first process."""
        while True:
            try:
                pid, status = os.waitpid(-1, os.WNOHANG)
            except ChildProcessError:
                return
            if pid == 0:
                return
            if end := self._ends.pop(pid, None):
                end.set_result(os.waitstatus_to_exitcode(status))


def kill_group(pid, number):
    try:
        os.killpg(pid, number)
    except ProcessLookupError:
        pass
