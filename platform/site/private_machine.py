"""Makes the machine of this process look like the device, for itself and its children only.

Runs in a mount namespace of its own. /run, /etc/vereviz, the memory card and what was played lie in the site's
directory. The folders of `PRIVATE` are the machine's with the device's files laid over them; /run/machine is the
machine as it was. /run/source and /run/build show this repository and its build to every account.
"""

import ctypes
import os
import pathlib
import shutil

import accounts
import units

PRIVATE = ['/etc', '/usr/bin', '/usr/lib', '/usr/share', '/var/spool', '/var/cache', '/dev', '/sys/class',
           '/sys/devices/virtual']
MS_BIND, MS_REC, MNT_DETACH = 0x1000, 0x4000, 2
_libc = ctypes.CDLL(None, use_errno=True)


def mount(source, target, kind=None, flags=0, options=None):
    arguments = [None if text is None else str(text).encode() for text in (source, target, kind)]
    if _libc.mount(*arguments, ctypes.c_ulong(flags), None if options is None else options.encode()):
        raise OSError(ctypes.get_errno(), os.strerror(ctypes.get_errno()), str(target))


def bind(source, target):
    os.makedirs(source, exist_ok=True)
    os.makedirs(target, exist_ok=True)
    mount(source, target, flags=MS_BIND | MS_REC)


def unmount(target):
    """Files that are open stay so, as their owner would see it until he closes them."""
    if _libc.umount2(str(target).encode(), MNT_DETACH):
        raise OSError(ctypes.get_errno(), os.strerror(ctypes.get_errno()), str(target))


def _mirror(folder):
    """Fills an empty folder with links to what the machine has there."""
    for entry in os.scandir(f'/run/machine{folder}'):
        os.symlink(os.readlink(entry.path) if entry.is_symlink() else entry.path, f'{folder}/{entry.name}')


class Machine:
    """What a fitting's `prepare` gets. Its methods write below /run and the folders of `PRIVATE`, never through to the
    real machine."""

    source, build = pathlib.Path('/run/source'), pathlib.Path('/run/build')

    def __init__(self, settings, source):
        self.directory = pathlib.Path(settings['directory'])  # the site's, which outlives a restart
        self.settings, self.real_accounts = settings, settings['accounts']
        # Of every unit and command.
        self.environment = {'PATH': '/usr/bin:/usr/sbin', 'LANG': 'C.UTF-8', 'LD_LIBRARY_PATH': f'{self.build}/lib'}
        self._shown = {**{source / name: self.source / name for name in ('packaging', 'platform', 'tests')},
                       **{pathlib.Path(settings['build'], name): self.build / name for name in ('bin', 'lib')}}

    def folder(self, path):
        """Makes it, or makes it the site's own with the machine's entries in it."""
        path = pathlib.Path(path)
        if not any(path.is_relative_to(top) for top in [*PRIVATE, '/run']):
            raise ValueError(f"{path} is not the site's own.")
        for step in [*reversed(path.parents), path]:
            if step.is_symlink() and step.resolve().is_relative_to('/run/machine'):
                step.unlink()
                step.mkdir()
                _mirror(step)
            elif not step.exists():
                step.mkdir()
        return path

    def write(self, path, content, mode=0o644):
        path = self._vacate(path)
        path.write_bytes(content if isinstance(content, bytes) else content.encode())
        path.chmod(mode)

    def link(self, path, target):
        self._vacate(path).symlink_to(target)

    def copy(self, source, path):
        """A file, or all files below a folder."""
        source = pathlib.Path(source)
        for file in [source] if source.is_file() else filter(pathlib.Path.is_file, source.rglob('*')):
            shutil.copyfile(file, self._vacate(pathlib.Path(path, file.relative_to(source))))

    def _vacate(self, path):
        path = pathlib.Path(path)
        self.folder(path.parent)
        path.unlink(missing_ok=True)
        return path

    def enter(self):
        resolver = pathlib.Path('/etc/resolv.conf')
        names = resolver.read_text() if resolver.exists() else ''  # read now: it is often a link into /run
        os.umask(0o022)
        bind('/', self.directory / 'run/machine')
        bind(self.directory / 'run', '/run')
        os.chmod('/run', 0o755)
        for real, shown in self._shown.items():
            bind(real, shown)
        for folder in PRIVATE:
            mount('none', folder, 'tmpfs', options='mode=755')
            _mirror(folder)
        bind(self.directory / 'vereviz', self.folder('/etc/vereviz'))
        bind(self.directory / 'sound', '/run/sound')

        here, packaging = self.source / 'platform/site', self.source / 'packaging'
        self.link('/etc/site', here)
        self.write('/etc/resolv.conf', names)
        zone = pathlib.Path('/usr/share/zoneinfo', os.environ.get('TZ', ''))  # the user's own, where he names one
        if zone.is_file():
            self.link('/etc/localtime', zone)
        further = map(self._seen, self.settings['path'])
        for program in [*(here / 'bin').iterdir(), *(self.build / 'bin').iterdir(), *further]:
            self.link(f'/usr/bin/{program.name}', program)
        self.copy(packaging / 'share', '/usr/share')

        folders = [packaging, here, *map(pathlib.Path, self.settings['units'])]
        for name, text in accounts.tables(units.lines(folders, 'sysusers.d'), self.real_accounts).items():
            self.write(f'/etc/{name}', text)
        for line in units.lines(folders, 'tmpfiles.d'):
            self._apply(*line)

    def _seen(self, path):
        path = pathlib.Path(path)
        return next((shown / path.relative_to(real) for real, shown in self._shown.items()
                     if path.is_relative_to(real)), path)

    def _apply(self, kind, path, mode='-', user='-', group='-', _age='-', *argument):
        """A line of tmpfiles.d: a folder, a file or a copy where there is none, or only owner and mode."""
        argument = ' '.join(argument)
        if kind == 'd':
            self.folder(path)
        elif kind == 'f' and not os.path.exists(path):
            self.write(path, argument)
        elif kind == 'C' and not os.path.exists(path):
            self.copy(argument, path)
        elif kind not in ('f', 'C', 'z'):
            raise ValueError(f'{path}: the site knows no line "{kind}" of tmpfiles.d')
        if os.path.exists(path):
            os.chown(path, -1 if user == '-' else accounts.user_id(user),
                     -1 if group == '-' else accounts.group_id(group))
            if mode != '-':
                os.chmod(path, int(mode, 8))
