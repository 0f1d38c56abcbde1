"""What the tests of dovedez share: its objects through busctl, their signals, and the accessory."""

import json
import queue
import subprocess
import threading

from harness import Failed, eventually

from fittings.dovedez import FIRMWARE_VERSION, Accessory, image  # noqa: F401: for the tests

CONTROL = 'com.dizo.Rerovovazo1', '/com/dizo/Zeva1/Control', 'com.dizo.Zeva1.Control'
DEVICE_CONFIG = 'com.dizo.Rerovovazo1', '/com/dizo/Zeva1/DeviceConfig', 'com.dizo.DeviceConfig1'
COM = 'com.dizo.Dovedez1', '/com/dizo/Zeva1/Com', 'com.dizo.Zeva1.Com'
DEVEL = 'com.dizo.Dovedez1', '/com/dizo/Zeva1/Devel', 'com.dizo.Zeva1.Devel'
MONITOR = 'com.dizo.Dovedez1', '/com/dizo/Zeva1/ExternalIOMonitor', 'com.dizo.ExternalIOMonitor'


def busctl(site, *words, user=None):
    """The data of the answer; an error is a Failed with its message."""
    code, text = site.run('busctl', '--json=short', '--timeout=120', '--', *map(str, words), user=user)
    if code:
        raise Failed(text.strip().partition(': ')[2])
    return json.loads(text)['data'] if text else None


def accessory_ports(site):
    return {int(index): port for index, port in site.service('vodede', 'ports').items() if port['provider']}


def notified(site):
    return [name for text, in site.calls('Notify') for name in json.loads(text)['properties']]


class Signals:
    """The arguments of the signals with this name, from now on."""

    def __init__(self, site, member, path=None):
        rule = f"type='signal',member='{member}'" + (f",path='{path}'" if path else '')
        # It ends with its input: a signal would only reach nsenter.
        monitor = site.entered('sh', '-c', 'busctl monitor --json=short --match "$0" 2>&1 & read -r _; kill $!', rule)
        self._monitor = subprocess.Popen(monitor, stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        self._signals = queue.Queue()
        threading.Thread(target=self._read, daemon=True).start()
        # Signals without arguments show that it listens; `next` passes them over.
        probe = ['busctl', 'emit', path or '/', 'com.dizo.Test', member]
        eventually(lambda: site.run(*probe) and not self._signals.empty(), 60)

    def _read(self):
        with self._monitor.stdout as lines:
            for line in lines:
                if line.startswith('{'):
                    self._signals.put(json.loads(line)['payload']['data'])

    def next(self, timeout=20):
        try:
            return self._signals.get(timeout=timeout) or self.next(timeout)
        except queue.Empty:
            raise AssertionError(f'No signal within {timeout} s.') from None

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self._monitor.stdin.close()
        self._monitor.wait()
