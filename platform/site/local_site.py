"""A whole site on this machine, as its user sees it from outside.

    with Site() as site:
        print(site.http('cuecaster', 'GET', '/v1/time').json())

It needs no rights and leaves the machine alone: everything runs in namespaces of its own and ends with this process,
however that ends. The device's /run, /etc/vereviz and memory card are run/, vereviz/ and card/ in the site's directory,
the programs' output is log/<unit>.log, and sound/ has what the players played.
"""

import contextlib
import fcntl
import http.client
import json
import os
import pathlib
import shutil
import signal
import socket
import struct
import subprocess
import tempfile
import uuid

SOURCE = pathlib.Path(__file__).resolve().parent.parent.parent
PASSED_ON = ['LOG_FILTER', 'ASAN_OPTIONS', 'UBSAN_OPTIONS']  # from the user's environment to the site's programs
PATIENCE = 60  # seconds for what comes at once, unless the machine is very busy


class Failed(Exception):
    """A site that doesn't come up, or a request that it refuses."""


class Reply:
    def __init__(self, response):
        self.status, self.headers, self.body = response.status, response.headers, response.read()

    def json(self):
        return json.loads(self.body)


class _UnixConnection(http.client.HTTPConnection):
    def __init__(self, connected, timeout):
        super().__init__('localhost', timeout=timeout)
        self.sock = connected

    def connect(self):
        raise ConnectionError('The service closed the connection.')


class Site:
    """`directory`: where it lives, kept for the next time; without one it is new, and gone afterwards.
    `programs`: the units to start; by default those that a target wants and whose program is built. The bus, the
    brokers and the web server always run.
    `units`, `path`: folders of further units (with their own sysusers.d/ and tmpfiles.d/), and further programs for
    /usr/bin.
    `settings`: what differs in the site's settings.json; None for a device without a site.
    `port`: where a browser reaches the device's web server.
    `https`: the web server's port for other devices; see members.py.
    `accounts`: for root only; every unit runs under its own account, and modes and bus policies are in force."""

    def __init__(self, directory=None, programs=None, units=(), path=(), settings=(), port=None, environment=(),
                 build=None, accounts=False, https=None):
        self._keep = directory is not None
        self.directory = pathlib.Path(directory or tempfile.mkdtemp(prefix='site-')).resolve()
        self.build = pathlib.Path(build or os.environ.get('SITE_BUILD') or SOURCE / 'build/release').resolve()
        self._settings = None if settings is None else dict(settings)
        self._machine, self._lock, self.https = None, None, https
        passed_on = {name: os.environ[name] for name in PASSED_ON if name in os.environ}
        self._arguments = {
            'directory': str(self.directory), 'build': str(self.build), 'programs': programs, 'port': port,
            'units': [str(pathlib.Path(folder).resolve()) for folder in units],
            'path': [str(pathlib.Path(program).resolve()) for program in path], 'accounts': accounts,
            'environment': {**passed_on, **dict(environment)}, 'https': https,
        }

    def __enter__(self):
        try:
            self.start()
        except BaseException:
            self.close()
            raise
        return self

    def __exit__(self, *_):
        self.close()

    # Its life

    def start(self):
        for folder in 'log', 'sound', 'vereviz/zuzov-idiz', 'card':
            (self.directory / folder).mkdir(parents=True, exist_ok=True)
        self._lock = open(self.directory / 'lock', 'w')
        try:
            fcntl.flock(self._lock, fcntl.LOCK_EX | fcntl.LOCK_NB)
        except BlockingIOError:
            self._lock.close()
            raise Failed(f'The site in {self.directory} is running already.') from None
        for file in [*(self.directory / 'log').iterdir(), *(self.directory / 'sound').iterdir()]:
            file.unlink()
        self._clear_run()
        self._write_settings()
        # The first program ends with this process, and everything on the site's machine with the second.
        one_account = [] if self._arguments['accounts'] else ['--map-root-user']
        command = ['setpriv', '--pdeathsig', 'KILL',
                   'unshare', *one_account, '--mount', '--pid', '--mount-proc', '--fork', '--kill-child',
                   '/usr/bin/python3', str(SOURCE / 'platform/site/supervisor.py'), json.dumps(self._arguments)]
        with open(self.directory / 'log/site.log', 'w') as log:
            self._machine = subprocess.Popen(command, stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, stderr=log,
                                             start_new_session=True)
        if self._machine.stdout.readline() != b'up\n':
            reason = (self.log('site') or 'no reason given').strip().splitlines()[-1]
            if reason.startswith('unshare:'):
                reason += '. It needs namespaces: allow them with sysctl kernel.unprivileged_userns_clone=1.'
            raise Failed(f'The site did not come up: {reason}')

    def close(self):
        """Ends everything in order; what doesn't end within 20 s is killed."""
        if self._machine:
            with contextlib.suppress(OSError, Failed):
                self.ask('end')
            try:
                self._machine.wait(20)
            except subprocess.TimeoutExpired:
                self._machine.kill()
                self._machine.wait()
            self._machine.stdout.close()
            self._machine = None
        self._lock.close()
        if not self._keep:
            self._clear_run()
            shutil.rmtree(self.directory)

    def wait(self, timeout=None):
        """Until the site's machine ends by itself; false when it is still there after that time."""
        with contextlib.suppress(subprocess.TimeoutExpired):
            self._machine.wait(timeout)
        return self._machine.poll() is not None

    def _clear_run(self):
        # In the site's own namespace the whole machine is mounted here: removed only when it is an empty folder.
        with contextlib.suppress(FileNotFoundError):
            (self.directory / 'run/machine').rmdir()
        shutil.rmtree(self.directory / 'run', ignore_errors=True)
        (self.directory / 'run').mkdir()

    # Its settings

    @property
    def settings_file(self):
        return self.directory / 'vereviz/zuzov-idiz/settings.json'

    def _write_settings(self):
        if self._settings is None:
            self.settings_file.unlink(missing_ok=True)
        elif self._settings or not self.settings_file.exists():
            self.settings_file.write_text(json.dumps({
                'siteId': str(uuid.uuid4()), 'mqttBrokerHost': 'localhost', 'mqttBrokerPort': 8883, 'isLeader': True,
                **self._settings}, indent=2))

    @property
    def id(self):
        return json.loads(self.settings_file.read_text())['siteId']

    # Its services

    def connect(self, path, timeout=PATIENCE):
        """A socket below /run; through the folder's descriptor, as the whole path may be too long for an address."""
        folder = os.open(self.directory / 'run', os.O_PATH)
        connected = socket.socket(socket.AF_UNIX)
        connected.settimeout(timeout)
        try:
            connected.connect(f'/proc/self/fd/{folder}/{path}')
            return connected
        except OSError:
            connected.close()
            raise
        finally:
            os.close(folder)

    def http(self, service, method, path, body=None, headers=(), timeout=PATIENCE):
        """A body that is no text and no bytes travels as JSON. `service` names the socket's folder below /run."""
        headers = dict(headers)
        if body is not None and not isinstance(body, (str, bytes)):
            body = json.dumps(body)
            headers.setdefault('Content-Type', 'application/json')
        socket_name = 'web/http' if service == 'web' else f'{service}/httpproxy'
        with contextlib.closing(_UnixConnection(self.connect(socket_name, timeout), timeout)) as connection:
            connection.request(method, path, body, headers)
            return Reply(connection.getresponse())

    def expect(self, *request, **more):
        """A request that has to succeed."""
        reply = self.http(*request, **more)
        if not 200 <= reply.status < 300:
            raise Failed(f'{" ".join(map(str, request[:3]))}: {reply.status} {reply.body.decode(errors="replace")}')
        return reply

    def log(self, unit):
        path = self.directory / f'log/{unit}.log'
        return path.read_text(errors='replace') if path.exists() else ''

    # Its machine

    def ask(self, do, **arguments):
        """The supervisor's methods: see supervisor.py."""
        with self.connect('site/control', timeout=None) as control, control.makefile('rw') as lines:
            lines.write(json.dumps({'do': do, **arguments}) + '\n')
            lines.flush()
            answer = json.loads(lines.readline() or '{"error": "The site has ended."}')
        if 'error' in answer:
            raise Failed(answer['error'])
        return answer['result']

    def start_unit(self, name):
        self.ask('start', name=name)

    def stop_unit(self, name):
        self.ask('stop', name=name)

    def kill(self, name, number=signal.SIGKILL):
        self.ask('kill', name=name, number=int(number))

    def state(self, name):
        """{"state": systemd's active state, "pid": or None, "starts": how often}"""
        return self.ask('states')[name]

    def run(self, *words, folder='/', user=None):
        """A command on the site's machine: its exit code and all that it printed."""
        with tempfile.NamedTemporaryFile(dir=self.directory) as output:
            code = self.ask('run', words=words, folder=folder, output=output.name, user=user)
            return code, output.read().decode(errors='replace')

    def entered(self, *words):
        """The words that run a command on the site's machine as a child of this process, for its pipes and terminal."""
        with self.connect('site/control') as control:
            supervisor = struct.unpack('3i', control.getsockopt(socket.SOL_SOCKET, socket.SO_PEERCRED, 12))[0]
        same_user = os.path.samefile(f'/proc/{supervisor}/ns/user', '/proc/self/ns/user')
        user = [] if same_user else ['--user', '--preserve-credentials']
        environment = [f'{name}={value}' for name, value in self.ask('environment').items()]
        return ['nsenter', f'--target={supervisor}', *user, '--mount', '--pid',
                'env', f'--chdir={os.getcwd()}', *environment, *map(str, words)]

    def service(self, module, method, *arguments, **named):
        """A public method of a service in platform/bus/services/: service('level_hub', 'leave')."""
        return self.ask('service', module=module, method=method, arguments=arguments, named=named)

    def fault(self, method, **fault):
        """fault('SetupStorage', error='Broken.', delay=2, times=1); fault('SetupStorage') mends it."""
        self.ask('fault', method=method, **fault)

    def calls(self, method):
        """The arguments of every call of a bus method so far."""
        return [arguments for name, *arguments in self.ask('calls') if name == method]
