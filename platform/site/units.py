"""Reads what packaging/ says to systemd: units, accounts, directories."""

import pathlib
import shlex

# What means nothing on one machine with one account. Anything else that is not asked for below is a mistake in a
# unit or something that the supervisor must learn.
WITHOUT_MEANING_HERE = {
    'Unit': {'Description', 'Documentation', 'Requires', 'Wants', 'PartOf', 'StartLimitIntervalSec'},
    'Service': {'User', 'Group', 'SupplementaryGroups'},
    'Socket': {'SocketUser', 'SocketGroup', 'SocketMode', 'DirectoryMode'},
    'Install': {'Also', 'WantedBy'},
}
KNOWN = {
    'Unit': {'After'},
    'Service': {'Type', 'ExecStart', 'ExecStartPost', 'WorkingDirectory', 'Environment', 'Restart', 'RestartSec',
                'WatchdogSec', 'TimeoutStartSec', 'TimeoutStopSec'},
    'Socket': {'ListenStream'},
    'Install': set(),
}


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
            self.settings.setdefault(key, []).append(value.replace('%i', self.instance).replace('%n', self.name))

    def words(self, key):
        """The words of a list that may be given in several lines."""
        return [word for value in self.settings.get(key, []) for word in shlex.split(value)]

    def text(self, key, default=None):
        return self.settings.get(key, [default])[-1]

    def seconds(self, key, default):
        value = self.text(key)
        return default if value is None else float(value)


def lines(folder):
    """The fields of every line of the *.conf files in a folder such as tmpfiles.d."""
    for path in sorted(pathlib.Path(folder).glob('*.conf')):
        for line in path.read_text().splitlines():
            if fields := shlex.split(line, comments=True):
                yield fields


def accounts(packaging):
    return [fields[1] for fields in lines(f'{packaging}/sysusers.d') if fields[0] == 'u']


def directories(packaging):
    return [(fields[1], int(fields[2], 8)) for fields in lines(f'{packaging}/tmpfiles.d') if fields[0] == 'd']
