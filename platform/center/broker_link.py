"""The center's connection to the external broker: MQTT 3.1.1, at most once, which is all that the center uses."""

import contextlib
import socket
import struct
import threading

CONNECT, PUBLISH, SUBSCRIBE, SUBACK = 0x10, 0x30, 0x82, 0x90


def _text(text):
    return struct.pack('>H', len(text.encode())) + text.encode()


def _packet(kind, body):
    head, left = bytes([kind]), len(body)
    while left > 127:
        head, left = head + bytes([left & 127 | 128]), left >> 7
    return head + bytes([left]) + body


class BrokerLink:
    """`connect` gives a connected socket. `on_message(topic, payload)` is called on the link's own thread.
    It comes back by itself when the broker does."""

    def __init__(self, connect, topics, on_message):
        self._connect, self._topics, self._on_message = connect, topics, on_message
        self._socket, self._sending = None, threading.Lock()
        self.subscribed, self._closed = threading.Event(), threading.Event()
        self._thread = threading.Thread(target=self._run, daemon=True)
        self._thread.start()

    def publish(self, *messages):
        """(topic, bytes) each; all in one piece. They are lost while the broker is away."""
        if self.subscribed.is_set():
            with self._sending, contextlib.suppress(OSError):
                self._socket.sendall(b''.join(_packet(PUBLISH, _text(topic) + data) for topic, data in messages))

    def close(self):
        self._closed.set()
        while self._thread.is_alive():
            with contextlib.suppress(OSError, AttributeError):
                self._socket.shutdown(socket.SHUT_RDWR)
            self._thread.join(0.1)

    def _run(self):
        while not self._closed.is_set():
            with contextlib.suppress(OSError, IndexError), self._connect() as self._socket:
                self._socket.settimeout(None)
                self._talk()
            self.subscribed.clear()
            self._closed.wait(0.05)

    def _talk(self):
        """Until a read finds the connection's end, as an IndexError."""
        filters = b''.join(_text(topic) + b'\0' for topic in self._topics)
        self._socket.sendall(_packet(CONNECT, _text('MQTT') + b'\4\2\0\0' + _text(''))
                             + _packet(SUBSCRIBE, b'\0\1' + filters))
        with self._socket.makefile('rb') as incoming:
            while True:
                kind, size, shift = incoming.read(1)[0], 0, 0
                while (digit := incoming.read(1)[0]) > 127:
                    size, shift = size | (digit & 127) << shift, shift + 7
                body = incoming.read(size | digit << shift)
                if kind == SUBACK:
                    self.subscribed.set()
                elif kind & 0xf0 == PUBLISH:
                    end = 2 + int.from_bytes(body[:2], 'big')
                    self._on_message(body[2:end].decode(), body[end:])
