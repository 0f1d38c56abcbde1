#!/usr/bin/python3 -B
"""record SECONDS [OPTION...]: plays the recording manager for one recording of the device's audio.

The options are takebox_av's, and hold against those that are given here. For tests:

    with Recorder('--pre-buffer', stream='audiocodec=opus', entered=site.entered()) as recorder:
        recorder.expect(SETUP_RESULT)
        recorder.start()
"""

import contextlib
import itertools
import os
import pathlib
import pwd
import queue
import secrets
import shutil
import signal
import struct
import subprocess
import sys
import tempfile
import threading
import time

RECEIVER = 'mediadbus=com.dizo.MediaReceiver&mediadbus-object=/com/dizo/MediaReceiver' \
           '&mediadbus-interface=com.dizo.MediaReceiver'
START, STOP, STOP_NOW, ABORT, STATISTICS, LIMITS, MEMORY_STATUS, SETUP_RESULT = 0, 1, 2, 3, 4, 5, 6, 9
HEADER = struct.Struct('<iII')
LAYOUTS = {b'(u)': '<I', b'(xxxxxb)': '<5q?7x', b'(xxxbiuuxxxx)': '<3q?3xi2I4q'}  # as GVariant lays them out


def start_payload(event, trigger, time_us):
    """A serialised (ssx): the texts, the number, and where the texts end, the last one first."""
    ends = list(itertools.accumulate(len(text.encode()) + 1 for text in (event, trigger)))
    texts = f'{event}\0{trigger}\0'.encode()
    return texts + bytes(-len(texts) % 8) + struct.pack('<q', time_us) + bytes(reversed(ends))


class Recorder:
    """A takebox_av process and the manager's ends of its FIFOs.

    `stream`: further stream options. `entered`: the words that bring a command into a site. `log`: whether its output
    is kept for `log()`, or goes where this process's does."""

    def __init__(self, *options, stream='', entered=(), switch_user=False, log=True):
        self.id = time.strftime('%Y%m%d_%H%M%S_', time.gmtime()) + f'{secrets.token_hex(2)}_{secrets.token_hex(6)}'
        self._folder, self._messages, self.heard = pathlib.Path(tempfile.mkdtemp()), queue.Queue(), []
        self._folder.chmod(0o755)
        to_recorder, to_manager = self._folder / 'tav', self._folder / 'mgr'
        for fifo in to_recorder, to_manager:
            os.mkfifo(fifo)
            fifo.chmod(0o666)
        # Both ways, so that no opening waits and a message may be sent before the recorder is there.
        self._out, self._in = os.open(to_recorder, os.O_RDWR), os.open(to_manager, os.O_RDWR)
        self._listener = threading.Thread(target=self._listen, daemon=True)
        self._listener.start()
        words = ['takebox_av', '-r', self.id, '-s', 'SD_DISK', '-e', 'manual', '-t', 'record',
                 '-o', f'{RECEIVER}&{stream}' + ('' if 'videofile=' in stream else '&video=0'),
                 '--fifo-tav', to_recorder, '--fifo-mgr', to_manager, *([] if switch_user else ['--no-user-switch'])]
        with open(self._folder / 'log', 'w') as file:
            self.process = subprocess.Popen([*entered, *map(str, words), *map(str, options)],
                                            stdout=file if log else None, stderr=subprocess.STDOUT)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.signal(signal.SIGKILL)
        self.process.wait()
        self.leave()
        shutil.rmtree(self._folder)

    def _listen(self):
        with open(self._in, 'rb', closefd=False) as fifo:
            while (header := HEADER.unpack(fifo.read(HEADER.size)))[1]:
                layout, data = LAYOUTS[fifo.read(header[1])], fifo.read(header[2])
                self.heard.append((header[0], struct.unpack(layout, data)))
                self._messages.put(self.heard[-1])

    def leave(self):
        """As if the manager had ended."""
        if self._listener.is_alive():
            os.write(self._in, HEADER.pack(0, 0, 0))
            self._listener.join()
            os.close(self._in)
            os.close(self._out)

    def expect(self, kind, timeout=30):
        """The values of the next message of that type; the others stay in `heard`."""
        while (message := self._messages.get(timeout=timeout))[0] != kind:
            pass
        return message[1]

    def send(self, kind, type_text=b'', data=b''):
        os.write(self._out, HEADER.pack(kind, len(type_text), len(data)) + type_text + data)

    def start(self, event='manual', trigger='record', time_us=-1):
        self.send(START, b'(ssx)', start_payload(event, trigger, time_us))

    def set_limits(self, maximum, warning_limit):
        self.send(LIMITS, b'(xx)', struct.pack('<qq', maximum, warning_limit))

    @property
    def pid(self):
        """Of the recorder itself, which is a child of the command that enters a site."""
        pid = self.process.pid
        return int((pathlib.Path(f'/proc/{pid}/task/{pid}/children').read_text().split() or [pid])[0])

    def signal(self, number):
        with contextlib.suppress(FileNotFoundError, ProcessLookupError):
            if self.process.poll() is None:
                os.kill(self.pid, number)

    def wait(self, timeout=60):
        return self.process.wait(timeout)

    def log(self):
        return (self._folder / 'log').read_text(errors='replace')


def main(seconds, *options):
    real_accounts = pwd.getpwnam('streamer').pw_uid != 0
    with Recorder('--stop-on-start', '-p', round(float(seconds) * 1000), *options, switch_user=real_accounts,
                  log=False) as recorder:
        with contextlib.suppress(KeyboardInterrupt):  # the recorder has heard it too
            recorder.wait(None)
        status = recorder.wait()
    for path in sorted(pathlib.Path('/run/recordings').glob(f'*/*/{recorder.id}/[AV]1-*')):
        print(path)
    return status


if __name__ == '__main__':
    sys.exit(main(*sys.argv[1:]) if sys.argv[1:] else __doc__.splitlines()[0])
