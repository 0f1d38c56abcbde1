#!/usr/bin/python3
"""The smallest service that uses all that its unit promises; a path is an order."""

import http.server
import os
import socket
import threading
import time

notices = socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM)
hangs = threading.Event()


def notify(text):
    notices.sendto(text, os.environ['NOTIFY_SOCKET'])


def live():
    while not hangs.wait(int(os.environ['WATCHDOG_USEC']) / 2e6):
        notify(b'WATCHDOG=1')


class Orders(http.server.BaseHTTPRequestHandler):
    protocol_version = 'HTTP/1.1'

    def address_string(self):
        return 'somebody'

    def do_GET(self):
        if self.path.startswith('/exit/'):
            os._exit(int(self.path[6:]))
        if self.path == '/hang':
            hangs.set()
        answer = f'{os.getpid()} {self.path} {os.getcwd()} {os.environ["TINY"]}'.encode()
        self.send_response(200)
        self.send_header('Content-Length', len(answer))
        self.end_headers()
        self.wfile.write(answer)


assert os.environ['LISTEN_PID'] == str(os.getpid()) and os.environ['LISTEN_FDS'] == '1'
server = http.server.ThreadingHTTPServer(('', 0), Orders, bind_and_activate=False)
server.socket = socket.socket(fileno=3)
time.sleep(0.1)
notify(b'READY=1\nWATCHDOG=1')
threading.Thread(target=live, daemon=True).start()
server.serve_forever()
