"""Reads what packaging/ says to systemd: units, and the lines of sysusers.d and tmpfiles.d."""

import pathlib
import re
import shlex

# What may be passed over here: it describes, or only takes rights away. Anything else that is not known below is a
# mistake in a unit or something that the supervisor must learn.
WITHOUT_MEANING_HERE = {
    'Unit': {'Description', 'Documentation', 'StartLimitIntervalSec', 'DefaultDependencies'},
    'Service': {'NoNewPrivileges', 'CapabilityBoundingSet', 'ProtectSystem', 'ProtectHome', 'ProtectKernelTunables',
                'ProtectKernelModules', 'ProtectKernelLogs', 'ProtectControlGroups', 'RestrictSUIDSGID',
                'LockPersonality', 'SyslogIdentifier'},
    'Socket': {'DirectoryMode', 'TriggerLimitIntervalSec'},
    'Install': {'Also'},
}
KNOWN = {
    'Unit': {'After', 'Before', 'Requires', 'Wants', 'PartOf', 'Conflicts'},
    'Service': {'Type', 'BusName', 'RemainAfterExit', 'ExecStartPre', 'ExecStart', 'ExecStartPost', 'WorkingDirectory',
                'NotifyAccess', 'Environment', 'UMask', 'User', 'Group', 'SupplementaryGroups', 'Restart', 'RestartSec',
                'SuccessExitStatus', 'RestartPreventExitStatus', 'WatchdogSec', 'TimeoutStartSec', 'TimeoutStopSec',
                'KillMode',
                'X-RefusesRoot'},  # the site's own: where all accounts are one, this program sees another number
    'Socket': {'ListenStream', 'SocketUser', 'SocketGroup', 'SocketMode'},
    'Install': {'WantedBy'},
}
SECONDS = {'': 1, 'ms': 0.001, 's': 1, 'min': 60}


class Unit:
    """One unit with its drop-ins; `folders` are searched in order."""

    def __init__(self, name, folders):
        self.name = name
        self.instance = name.partition('@')[2].rpartition('.')[0]
        template = name.replace(f'@{self.instance}.', '@.')
        self.settings = {}
        main = next((path for folder in folders if (path := pathlib.Path(folder, template)).is_file()), None)
        if not main:
            raise FileNotFoundError(f'Unit {name} not found.')
        self._read(main)
        for folder in folders:
            for drop_in in sorted(pathlib.Path(folder).glob(f'{template}.d/*.conf')):
                self._read(drop_in)

    def _read(self, path):
        section = None
        for line in path.read_text().replace('\\\n', ' ').splitlines():
            line = line.strip()
            if not line or line[0] in '#;':
                continue
            if line[0] == '[':
                section = line[1:-1]
                continue
            key, value = (part.strip() for part in line.split('=', 1))
            if key not in KNOWN[section] and key not in WITHOUT_MEANING_HERE[section]:
                raise ValueError(f'{path}: the supervisor knows no {key}= in [{section}]')
            if value:
                self.settings.setdefault(key, []).append(value.replace('%i', self.instance).replace('%n', self.name))
            else:
                self.settings.pop(key, None)

    def commands(self, key):
        """The words of each of its lines."""
        return [shlex.split(value) for value in self.settings.get(key, [])]

    def words(self, key):
        """The words of a list that may be given in several lines."""
        return [word for words in self.commands(key) for word in words]

    def text(self, key, default=None):
        return self.settings.get(key, [default])[-1]

    def seconds(self, key, default):
        if (value := self.text(key)) is None:
            return default
        number, unit = re.fullmatch(r'(infinity|[\d.]+)\s*(\w*)', value).groups()
        return float(number) * SECONDS[unit]


def lines(folders, name):
    """The fields of every line of the *.conf files in the folder `name`, such as tmpfiles.d, of each of `folders`."""
    for folder in folders:
        for path in sorted(pathlib.Path(folder, name).glob('*.conf')):
            for line in path.read_text().splitlines():
                if fields := shlex.split(line, comments=True):
                    yield fields
