"""Takes what programs say with syslog(), and prints it: it becomes log/syslog.service.log."""

import contextlib
import os
import socket

ADDRESS = '/run/syslog'  # /dev/log leads here

with contextlib.suppress(FileNotFoundError):
    os.unlink(ADDRESS)
with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM) as door:
    door.bind(ADDRESS)
    while True:
        os.write(1, door.recv(65536).rstrip(b'\0\n') + b'\n')
