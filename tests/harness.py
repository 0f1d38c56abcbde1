"""What whole-system tests stand on: a site for each test class, and clients of its broker and WebSockets.

    class Schedules(SiteTest):
        site_options = {'programs': ['cuecaster.service']}

        def test_trigger(self):
            with self.site.subscribe(f'site/{self.site.id}/scheduling/+/trigger') as triggers:
                self.site.http('cuecaster', 'PUT', '/...', {...})
                topic, payload = triggers.next()

Run one with `./test -R system.NAME`, or directly with /usr/bin/python3, which prints every step's result.
"""

import asyncio
import json
import os
import pathlib
import queue
import subprocess
import sys
import threading
import time
import unittest

import websockets

PLATFORM = pathlib.Path(__file__).resolve().parent.parent / 'platform'
sys.path += [str(PLATFORM / 'site'), str(PLATFORM / 'center')]
import local_site
from local_site import PATIENCE, Failed

LOCAL_BROKER = 'sitewright/mosquitto/local/broker.sock'
EXTERNAL_BROKER = 'center/broker.sock'  # where the center listens

# It is noon for the test and for its site, so that no schedule meets midnight.
os.environ['TZ'] = f'Etc/GMT{time.gmtime().tm_hour - 12:+d}'
time.tzset()


class Subscription:
    """Messages as (topic, payload), in order; payloads that are JSON come parsed. It outlives the broker's restarts."""

    def __init__(self, site, topics, qos, broker):
        words = [word for topic in topics for word in ('-t', topic)]
        self._client = subprocess.Popen(['stdbuf', '-oL', 'mosquitto_sub', '-d', '--unix', broker, '-q', str(qos),
                                         '-F', '>%t %x', *words],
                                        cwd=site.directory / 'run', stdout=subprocess.PIPE, text=True)
        self._messages, self._subscribed = queue.Queue(), threading.Event()
        threading.Thread(target=self._read, daemon=True).start()
        if not self._subscribed.wait(PATIENCE):
            raise Failed('The broker does not answer.')

    def _read(self):
        for line in self._client.stdout:
            if line.startswith('>'):
                topic, payload = line[1:].rstrip('\n').rsplit(' ', 1)
                self._messages.put((topic, parsed(bytes.fromhex(payload).decode(errors='replace'))))
            elif line.startswith('Subscribed'):
                self._subscribed.set()

    def next(self, timeout=PATIENCE):
        try:
            return self._messages.get(timeout=timeout)
        except queue.Empty:
            raise AssertionError(f'No message within {timeout} s.') from None

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self._client.kill()
        self._client.wait()
        self._client.stdout.close()


class WebSocket:
    """A blocking client; a thread of its own answers pings."""

    def __init__(self, site, service, path):
        self._loop = asyncio.new_event_loop()
        threading.Thread(target=self._run, daemon=True).start()
        self._socket = self._call(self._connect(site.connect(f'{service}/httpproxy'), f'ws://localhost{path}'))

    def _run(self):
        self._loop.run_forever()
        self._loop.close()

    @staticmethod
    async def _connect(connected, address):
        connected.setblocking(False)
        return await websockets.connect(address, sock=connected, max_size=None, ping_interval=None)

    def _call(self, work, timeout=PATIENCE):
        return asyncio.run_coroutine_threadsafe(asyncio.wait_for(work, timeout), self._loop).result()

    def send(self, message):
        self._call(self._socket.send(message if isinstance(message, (str, bytes)) else json.dumps(message)))

    def next(self, timeout=PATIENCE):
        return parsed(self._call(self._socket.recv(), timeout))

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self._call(self._socket.close())
        self._loop.call_soon_threadsafe(self._loop.stop)


def parsed(text):
    try:
        return json.loads(text)
    except ValueError:
        return text


class Site(local_site.Site):
    def publish(self, topic, payload, qos=1, retain=False, broker=LOCAL_BROKER):
        text = payload if isinstance(payload, str) else json.dumps(payload)
        options = ['-s' if text else '-n', *(['-r'] if retain else [])]
        subprocess.run(['mosquitto_pub', '--unix', broker, '-t', topic, '-q', str(qos), *options],
                       cwd=self.directory / 'run', input=text, text=True, check=True, timeout=PATIENCE)

    def subscribe(self, *topics, qos=2, broker=LOCAL_BROKER):
        return Subscription(self, topics, qos, broker)

    def websocket(self, service, path):
        return WebSocket(self, service, path)

    def print_logs(self):
        for log in sorted((self.directory / 'log').iterdir()):
            print(f'--- {log.name}\n{log.read_text(errors="replace")[-4000:]}', file=sys.stderr)

    def restart_broker(self, keep_store=True):
        """Without its store it has forgotten every session and retained message."""
        broker = 'mosquitto-zuzov-idiz.service'
        self.stop_unit(broker)
        if not keep_store:
            (self.directory / 'run/sitewright/mosquitto/store/mosquitto.db').unlink()
        self.start_unit(broker)


def eventually(true, timeout=PATIENCE):
    """Waits for what tells no one when it happens; returns what `true` returned."""
    end = time.monotonic() + timeout
    while not (result := true()):
        if time.monotonic() > end:
            raise AssertionError(f'Still not so after {timeout} s.')
        time.sleep(0.02)
    return result


class SiteTest(unittest.TestCase):
    """One site for all tests of the class; when one fails, what the site's programs said follows."""
    site_class, site_options = Site, {}

    @classmethod
    def setUpClass(cls):
        cls.site = cls.enterClassContext(cls.site_class(**cls.site_options))

    def run(self, result=None):
        before = len(result.failures) + len(result.errors)
        super().run(result)
        if len(result.failures) + len(result.errors) > before:
            self.site.print_logs()


def main():
    unittest.main(verbosity=2)
