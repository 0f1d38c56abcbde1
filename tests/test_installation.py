"""What `cmake --install` puts into an empty folder: every deliverable, fit for the device, and no stand-in."""

import configparser
import os
import pathlib
import shutil
import subprocess
import tempfile
import unittest

from harness import PLATFORM, main

BUILD = pathlib.Path(os.environ.get('SITE_BUILD') or PLATFORM.parent / 'build/release')

# Below /usr; "*" is the architecture.
DELIVERABLES = {
    'bin': 'castwarden castwarden-serverreport cuecaster dovedez prbm-report revedav-overlay takebox_av tonectl '
           'trackvault zoa-edge-api zoa-edge-replicate',
    'lib': 'libtonecore_pw.so.0.0',
    'lib/*': 'libbulkfs-allocator.so libearnet.so libkfp-reader.so.0 liblv2-dyn-common.so libprbmtrcs.so '
             'libreaderkit.so libsoundhost-plugin-level.so libsoundsense.so libtakebox_av.so libtonecore.so '
             'libtonecore_common.so libwirenames.so.0',
    'lib/*/gstreamer-1.0': 'libgstcapbin.so libgstivroaudiosink.so libgstrvs.so',
    'lib/*/spa-0.2/hear': 'libspa-hear-aad.so libspa-hear-classify.so libspa-hear-level.so libspa-hear-spl.so',
    'lib/ladspa': 'suppress-ladspa.so',
    'lib/lv2/lv2-dyn-limiter.lv2': 'liblv2-dyn-limiter.so',
}
GIVEN_UP = {'NoNewPrivileges': 'yes', 'CapabilityBoundingSet': '', 'ProtectSystem': 'yes', 'ProtectHome': 'yes'}


def run(*words, **options):
    """The exit code, and all that it printed."""
    ran = subprocess.run(words, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True, **options)
    return ran.returncode, ran.stdout


class Installation(unittest.TestCase):
    maxDiff = None

    @classmethod
    def setUpClass(cls):
        cls.root = pathlib.Path(cls.enterClassContext(tempfile.TemporaryDirectory(prefix='installed-')))
        cls.usr = cls.root / 'usr'
        subprocess.run(['cmake', '--install', BUILD, '--prefix', '/usr'], env={**os.environ, 'DESTDIR': cls.root},
                       stdout=subprocess.DEVNULL, check=True)
        cls.units = sorted((cls.usr / 'lib/systemd/system').iterdir())
        cls.binaries = [path for path in cls.root.rglob('*')
                        if path.is_file() and not path.is_symlink() and path.read_bytes().startswith(b'\x7fELF')]

    def test_the_binaries_are_the_deliverables_and_look_for_no_library_in_the_build(self):
        expected = [next(self.usr.glob(f'{folder}/{name}'), self.usr / folder / name)
                    for folder, names in DELIVERABLES.items() for name in names.split()]
        self.assertCountEqual(self.binaries, expected)
        code, sections = run('readelf', '--dynamic', *self.binaries)
        self.assertEqual(code, 0)
        self.assertNotRegex(sections, r'RPATH|RUNPATH|\(NEEDED\).*/')

    def test_each_header_compiles_alone_as_c(self):
        folders = [*(self.usr / 'include').iterdir(), PLATFORM / 'lib/nodetree']  # the last is the device's
        foreign = run('pkg-config', '--cflags', 'glib-2.0', 'libspa-0.2', 'libavcodec')[1].split()
        compiler = ['gcc', '-fsyntax-only', '-Wall', '-Wextra', *(f'-I{folder}' for folder in folders),
                    *(word.replace('-I', '-isystem', 1) for word in foreign), '-x', 'c', '-']
        for header in (self.usr / 'include').rglob('*.h'):
            with self.subTest(header.name):
                self.assertEqual(run(*compiler, input=f'#include "{header}"\n'), (0, ''))

    def test_systemd_finds_no_fault_in_the_units(self):
        # They depend on systemd's targets and on the device's bus.
        own = self.root / 'lib/systemd/system'
        own.mkdir(parents=True)
        for target in pathlib.Path('/lib/systemd/system').glob('*.target'):
            shutil.copy(target, own)
        (own / 'dbus.socket').write_text('[Socket]\nListenStream=/run/dbus/system_bus_socket\n')
        self.assertEqual(run('systemd-analyze', 'verify', f'--root={self.root}', *self.units), (0, ''))

    def test_no_number_of_starts_closes_a_socket(self):
        for path in self.usr.glob('lib/systemd/system/*.socket'):
            self.assertIn('\nTriggerLimitIntervalSec=0\n', path.read_text(), path.name)

    def test_services_give_up_privileges_and_have_their_accounts(self):
        (self.root / 'etc').mkdir()
        accounts = run('systemd-sysusers', '--dry-run', f'--root={self.root}')
        self.assertEqual(accounts[0], 0, accounts[1])
        for path in self.units:
            unit = configparser.ConfigParser(interpolation=None, strict=False)
            unit.read(path)
            service = unit['Service' if path.suffix == '.service' else 'Socket']
            with self.subTest(path.name):
                for key in 'Group', 'SupplementaryGroups', 'SocketGroup':
                    for group in service.get(key, '').split():
                        self.assertIn(f"Creating group '{group}'", accounts[1])
                if path.suffix == '.service' and path.stem != 'revedav-overlay':  # which writes to the kernel
                    self.assertIn(f"Creating user '{service['User']}'", accounts[1])
                    self.assertEqual({key: service.get(key) for key in GIVEN_UP}, GIVEN_UP)


if __name__ == '__main__':
    main()
