"""Makes the machine of this process look like the device, for itself and its children only.

Runs in a mount namespace of its own. /run, /etc/vereviz, the memory card and what was played lie in the
site's directory. /etc, /usr/bin and /var/spool are the machine's with the device's files laid over them; /run/machine
is the machine as it was.
"""

import ctypes
import os
import pathlib

import units
from device_bus import LOOPBACKS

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


def lay_over(folder, files=(), links=()):
    """Replaces a folder by one with the same entries, except for `files` (name: text) and `links` (name: target)."""
    files, links = dict(files), dict(links)
    mount('none', folder, 'tmpfs', options='mode=755')
    for entry in os.scandir(f'/run/machine{folder}'):
        if entry.name not in files and entry.name not in links:
            links[entry.name] = os.readlink(entry.path) if entry.is_symlink() else entry.path
    for name, target in links.items():
        os.symlink(target, f'{folder}/{name}')
    for name, text in files.items():
        pathlib.Path(folder, name).write_text(text)


def with_accounts(path, accounts, line):
    """The machine's passwd or group with every service's account on the only number there is."""
    others = [text for text in pathlib.Path(path).read_text().splitlines() if text.split(':')[0] not in accounts]
    return '\n'.join(others + [line.format(account) for account in accounts]) + '\n'


def sound_devices():
    """What the audio routing service hands out: one subdevice of card 1 for each player."""
    return ''.join(f'''pcm.loopback{number} {{
  type plug
  slave {{
    pcm 'hw:1,0,{number}'
    format S16_LE
    rate 48000
    channels 2
  }}
}}
''' for number in range(LOOPBACKS))


def enter(site, source, programs, port=None):
    """`site`: the site's directory; `source`: this repository; `programs`: paths of what stands in /usr/bin."""
    site, source = pathlib.Path(site), pathlib.Path(source)
    here, packaging = source / 'platform/site', source / 'packaging'

    resolver = pathlib.Path('/etc/resolv.conf')
    names = resolver.read_text() if resolver.exists() else ''  # read now: it is often a link into /run
    bind('/', site / 'run/machine')
    bind(site / 'run', '/run')

    accounts = units.accounts(packaging)
    zone = pathlib.Path('/usr/share/zoneinfo', os.environ.get('TZ', ''))  # the user's own, where he names one
    lay_over('/etc', files={
        'passwd': with_accounts('/etc/passwd', accounts, '{}:x:0:0::/:/bin/sh'),
        'group': with_accounts('/etc/group', accounts, '{}:x:0:'),
        'asound.conf': sound_devices(),
        'resolv.conf': names,
    }, links={'site': here, **({'localtime': zone} if zone.is_file() else {})})
    bind(site / 'vereviz', '/etc/vereviz')
    lay_over('/usr/bin', links={path.name: path for path in map(pathlib.Path, [*(here / 'bin').iterdir(), *programs])})
    lay_over('/var/spool')
    os.makedirs('/var/spool/storage')

    for path, mode in units.directories(packaging):
        os.makedirs(path, exist_ok=True)
        os.chmod(path, mode)
    broker = '/run/sitewright/mosquitto'
    for path in ['/run/dbus', '/run/lock', '/run/web', f'{broker}/local', f'{broker}/store', '/run/center',
                 '/etc/vereviz/postwire']:
        os.makedirs(path, exist_ok=True)
    pathlib.Path('/etc/vereviz/postwire/broker').write_text('/run/center/broker.sock\n')
    os.symlink(site / 'sound', '/run/sound')
    listen = 'listen unix:/run/web/http;' + (f' listen 127.0.0.1:{port};' if port else '')
    pathlib.Path('/run/web/listen.conf').write_text(listen + '\n')
