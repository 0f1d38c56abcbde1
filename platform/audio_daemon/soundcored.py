#!/usr/bin/python3 -B
"""soundcored [FILE]: the audio daemon's media socket. Its microphone hears FILE, or a rising tone, again and again.

Each client hears it from its beginning. Its stream options choose:

    audiocodec=aac|opus|mulaw|pcm   AAC if not given
    speed=N                         N times as fast as the clock; 0: as fast as it is pulled
    packets=N                       after so many the stream ends as `end` says
    end=close|silence|cut|nonsense  the socket is closed; nothing more comes; it is closed in the middle of a packet;
                                    random bytes follow
"""

import functools
import itertools
import os
import random
import re
import socketserver
import struct
import subprocess
import sys
import time

SOCKET = '/run/soundcored/kfpsock'
REQUEST = re.compile(rb'OPEN audio (\S+) 2 /dizo-media/media\.amp/trackID=2\n')
HEADER = struct.Struct('=I4xQ8x')  # the payload's size, and its time in ns on the monotonic clock
TONE = 'aevalsrc=0.3*sin(2*PI*(220+11.1*t)*t):s=16000:d=20'


def encoded(file, *options):
    source = ['-i', file] if file else ['-f', 'lavfi', '-i', TONE]
    return subprocess.run(['ffmpeg', '-v', 'error', '-nostdin', *source, '-vn', *options, '-'],
                          stdout=subprocess.PIPE, check=True).stdout


def aac(file):
    data = encoded(file, '-ar', '48000', '-ac', '1', '-c:a', 'aac', '-aac_coder', 'fast', '-b:a', '64k', '-f', 'adts')
    packets, at = [], 0
    while at < len(data):
        size = int.from_bytes(data[at + 3:at + 6]) >> 5 & 0x1fff
        packets.append(data[at + 7:at + size])
        at += size
    caps = 'audio/mpeg, mpegversion=(int)4, rate=(int)48000, channels=(int)1, bitrate=(int)64000, '
    return caps + 'codec_data=(buffer)1188', packets, 1024 / 48000


def opus(file):
    data = encoded(file, '-ar', '48000', '-ac', '1', '-c:a', 'libopus', '-b:a', '48k', '-f', 'ogg')
    packets, packet, at = [], b'', 0
    while at < len(data):  # an Ogg page: 27 bytes, the sizes of its pieces, the pieces
        sizes = data[at + 27:at + 27 + data[at + 26]]
        at += 27 + len(sizes)
        for size in sizes:
            packet += data[at:at + size]
            at += size
            if size < 255:
                packets.append(packet)
                packet = b''
    head, tags, *packets = packets
    caps = 'audio/x-opus, rate=(int)48000, channels=(int)1, bitrate=(int)48000, '
    return caps + f'streamheader=(buffer)< {head.hex()}, {tags.hex()} >', packets, 0.02


def samples(file, caps, rate, form, width):
    data, size = encoded(file, '-ar', str(rate), '-ac', '1', '-f', form), rate // 50 * width
    packets = [data[at:at + size] for at in range(0, len(data) - size + 1, size)]
    return f'{caps}, rate=(int){rate}, channels=(int)1, bitrate=(int){rate * width * 8}', packets, 0.02


CODECS = {
    'aac': aac,
    'opus': opus,
    'mulaw': lambda file: samples(file, 'audio/x-mulaw', 8000, 'mulaw', 1),
    'pcm': lambda file: samples(file, 'audio/x-raw, format=(string)S24BE', 48000, 's24be', 3),
}


@functools.cache
def track(codec, file=None):
    """Its caps, its packets, and the seconds that each lasts."""
    return CODECS[codec](file)


class Client(socketserver.StreamRequestHandler):
    def handle(self):
        try:
            self.serve()
        except ConnectionError:
            pass

    def serve(self):
        request = REQUEST.fullmatch(self.rfile.readline(65536))
        options = dict(re.findall(r'([^&=]+)=([^&]*)', request[1].decode(errors='replace'))) if request else {}
        codec = options.get('audiocodec', 'aac')
        if not request or codec not in CODECS:
            return self.request.sendall(b'BAD REQUEST'.ljust(16, b'\0'))
        caps, packets, seconds = track(codec, self.server.file)
        self.request.sendall(b'OK'.ljust(16, b'\0') + struct.pack('=I', len(caps)) + caps.encode())

        speed, count, begin = float(options.get('speed', 1)), int(options.get('packets', -1)), time.monotonic()
        for number, packet in enumerate(itertools.cycle(packets)):
            if self.rfile.read(5) != b'PULL\n':
                return
            if speed:  # a packet exists once its sound has been heard
                time.sleep(max(0, begin + (number + 1) * seconds / speed - time.monotonic()))
            message = HEADER.pack(len(packet), int(begin * 1e9) + round(number * seconds * 1e9)) + packet
            if number == count:
                return self.end(options.get('end', 'close'), message)
            self.request.sendall(message)

    def end(self, how, message):
        if how == 'silence':
            self.rfile.read()
        elif how == 'cut':
            self.request.sendall(message[:random.randrange(1, len(message))])
        elif how == 'nonsense':
            for _ in range(10):  # half of it with a size that is believed
                size = random.randrange(1, 500)
                self.request.sendall(random.choice([struct.pack('=I', size), random.randbytes(4)]) +
                                     random.randbytes(20 + size))
                self.rfile.read(5)


class Daemon(socketserver.ThreadingUnixStreamServer):
    daemon_threads, request_queue_size = True, 64


def main(file=None):
    os.makedirs(os.path.dirname(SOCKET), exist_ok=True)
    with Daemon(f'{SOCKET}.{os.getpid()}', Client) as daemon:
        daemon.file = file
        os.chmod(daemon.server_address, 0o666)
        os.rename(daemon.server_address, SOCKET)  # whoever sees the socket can connect
        daemon.serve_forever()


if __name__ == '__main__':
    main(*sys.argv[1:])
