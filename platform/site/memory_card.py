"""The device's slot for a memory card, and the events that tell of it and of other things."""

import os
import pathlib
import time

import accounts
from frame import Refused
from private_machine import bind, mount, unmount

SLOT = pathlib.Path('/var/spool/storage/SD_DISK')


class Events:
    """Device events for `vazuzedod`: whoever listens gets the last one of each kind first, then every new one."""

    def __init__(self):
        self._last, self._listeners = {}, []

    def send(self, event):
        event = {'Timestamp': f'{time.time():.6f}', **event}
        self._last[event.get('EventName'), event.get('DiskID')] = event
        for listener in self._listeners:
            self._write(listener, event)

    async def serve(self, reader, writer):
        """The first line names what the listener wants: key=value words."""
        wanted = dict(word.split('=', 1) for word in (await reader.readline()).decode().split())
        listener = writer, wanted
        for event in self._last.values():
            self._write(listener, event)
        self._listeners.append(listener)
        await reader.read()
        self._listeners.remove(listener)
        writer.close()

    @staticmethod
    def _write(listener, event):
        writer, wanted = listener
        if wanted.items() <= event.items():
            pairs = ''.join(f"[{key} = '{value}']\n" for key, value in event.items() if key != 'Timestamp')
            head = f'---- Event ------------------------\nTimestamp: {event["Timestamp"]}\n'
            writer.write(f'{head}{pairs}{"-" * 35}\n'.encode())


class MemoryCard:
    """What is on the card outlives its removal; a card with a size is a small disk of its own, and can be full."""

    def __init__(self, folder, events):
        self._folder, self._events, self._in, self._areas = pathlib.Path(folder), events, False, set()

    def insert(self, megabytes=None):
        if megabytes and not os.path.ismount(self._folder):
            self._folder.mkdir(exist_ok=True)
            mount('none', self._folder, 'tmpfs', options=f'size={megabytes}m')
        bind(self._folder, SLOT)
        self._share(SLOT)
        self._in = True
        self._tell(DiskAvailable='Yes', DiskRemoved='No', DiskStatus='OK')

    def pull(self):
        """Without a warning."""
        unmount(SLOT)
        self._in, self._areas = False, set()
        self._tell(DiskAvailable='No', DiskRemoved='Yes', DiskStatus='Disconnected')

    def _tell(self, **state):
        self._events.send({'EventName': 'StorageStatus', 'DiskID': 'SD_DISK', **state})

    @staticmethod
    def _share(*folders):
        """Every account of the group "storage" may write there."""
        for folder in folders:
            os.chown(folder, -1, accounts.group_id('storage'))
            folder.chmod(0o2775)

    def set_up(self, disk, area):
        if disk != SLOT.name or not self._in:
            raise Refused('Storage not found.')
        path = SLOT / 'areas' / area
        path.mkdir(parents=True, exist_ok=True)
        self._share(path.parent, path)
        self._areas.add(area)
        return str(path)

    def release(self, area):
        if area not in self._areas:
            raise Refused('Storage not found.')
        self._areas.remove(area)
