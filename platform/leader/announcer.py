"""Tells the local broker of the site's changes, in order and with QoS 1; they wait while the broker is away."""

import asyncio
import contextlib

BROKER = '/run/sitewright/mosquitto/local/broker.sock'
CONNECT, PUBLISH_AT_LEAST_ONCE = 0x10, 0x32


def text(content):
    return len(content.encode()).to_bytes(2, 'big') + content.encode()


def packet(kind, body):
    head, rest = bytearray([kind]), len(body)
    while rest > 127:
        head.append(rest & 127 | 128)
        rest >>= 7
    return bytes(head) + bytes([rest]) + body


class Announcer:
    def __init__(self):
        self._waiting, self._reader, self._writer = asyncio.Queue(), None, None

    def announce(self, site_id, path, change):
        """`change` is a JSON text."""
        params = f'{{"path":"{path}","body":[{change}]}}'
        self._waiting.put_nowait((f'zuzov-idiz/{site_id}{path}',
                                  f'{{"jsonrpc":"2.0","method":"custom-json-patch+json","params":{params}}}'))

    async def settled(self):
        """Until the broker has everything."""
        await self._waiting.join()

    async def run(self):
        while True:
            topic, payload = await self._waiting.get()
            while not await self._publish(topic, payload):
                await asyncio.sleep(0.1)
            self._waiting.task_done()

    async def _publish(self, topic, payload):
        with contextlib.suppress(OSError, asyncio.IncompleteReadError):
            if not self._writer:
                self._reader, self._writer = await asyncio.open_unix_connection(BROKER)
                # Version 3.1.1, a clean session, no keep-alive.
                await self._exchange(packet(CONNECT, text('MQTT') + bytes([4, 2, 0, 0]) + text('sitewright-leader')))
            await self._exchange(packet(PUBLISH_AT_LEAST_ONCE, text(topic) + bytes([0, 1]) + payload.encode()))
            return True
        if self._writer:
            self._writer.close()
        self._writer = None
        return False

    async def _exchange(self, request):
        self._writer.write(request)
        await self._reader.readexactly(4)  # both acknowledgements are that long
