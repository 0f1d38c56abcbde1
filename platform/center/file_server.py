"""The center's web server on the loopback address: documents and track files, failing where it is told to."""

import collections
import contextlib
import http.server
import threading


class FileServer(http.server.ThreadingHTTPServer):
    """`files`: the bytes for each path. `asked`: path and headers of every request so far.
    `faults[path]`: what the next requests of it meet, one each: a status; 'close' before the head; 'cut' in the
    middle of the body; 'hold' there until `released` is set."""

    def __init__(self):
        super().__init__(('127.0.0.1', 0), _Handler)
        self.files, self.asked, self.faults = {}, [], collections.defaultdict(list)
        self.holding, self.released = threading.Event(), threading.Event()
        threading.Thread(target=self.serve_forever, args=[0.05], daemon=True).start()

    def url(self, path):
        return f'http://127.0.0.1:{self.server_port}{path}'

    def close(self):
        self.released.set()
        self.shutdown()
        self.server_close()


class _Handler(http.server.BaseHTTPRequestHandler):
    def handle(self):
        with contextlib.suppress(ConnectionError):  # the site may give up at any time
            super().handle()

    def do_GET(self):
        server = self.server
        server.asked.append((self.path, self.headers))
        fault = server.faults[self.path].pop(0) if server.faults[self.path] else None
        data = server.files.get(self.path)
        if fault == 'close':
            return
        if isinstance(fault, int) or data is None:
            return self.send_error(fault if isinstance(fault, int) else 404)
        self.send_response(200)
        self.send_header('Content-Length', len(data))
        self.end_headers()
        self.wfile.write(data[:len(data) // 2])
        if fault == 'hold':
            server.holding.set()
            server.released.wait()
        if fault != 'cut':
            self.wfile.write(data[len(data) // 2:])

    def log_message(self, *_):
        pass
