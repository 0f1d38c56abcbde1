"""The content store on a disk without room: it confirms only what it has written, and deleting tracks cures it."""

import itertools
import uuid

from harness import Failed, eventually, main
from store import StoreTest, sound

DISK = '/etc/vereviz/trackvault'


def library(name):
    return {'tags': {'Specific': [name]}, 'library': True, 'rows': [], 'defaultOrder': 'Linear'}


class FullDisk(StoreTest):
    def setUp(self):
        self.site.stop_unit('trackvault.service')
        self.assertEqual(self.site.run('mount', '-t', 'tmpfs', '-o', 'size=12m', 'none', DISK), (0, ''))
        self.levels = itertools.count(1)

    def fill_up(self, leaving=0):
        self.site.run('sh', '-c', f'cat /dev/zero > {DISK}/filler; truncate -s -{leaving} {DISK}/filler')

    def files(self):
        return self.site.run('find', f'{DISK}/storage/tracks', '-type', 'f')[1].split()

    def grow_database(self):
        self.call('db', 'merge', {'tracklists': {'music': {'clientData': {'notes': 'x' * 1_500_000}}}})

    def expect_cure(self, tracks):
        """Of a disk on which uploads are refused."""
        with self.assertRaisesRegex(Failed, 'NotEnoughStorageSpace'):
            self.upload(sound(1, next(self.levels)))
        self.call('db/tags', 'remove', {'tags': {'Specific': ['music']}, 'trackIds': tracks})
        eventually(lambda: not self.files() and self.site.run('grep', '-q', tracks[0], f'{DISK}/db.json')[0] == 1)
        self.crash()
        self.assertEqual(self.read('db/tracks'), {})
        self.assertTrue(self.upload(sound(1, next(self.levels)))[0])

    def test_uploads_leave_room_for_a_large_database(self):
        self.grow_database()
        tracks = []
        with self.assertRaisesRegex(Failed, 'NotEnoughStorageSpace'):
            for level in itertools.islice(self.levels, 100):
                tracks += self.upload(sound(1, level))
        self.call('db/allowApiCallsOverExternalMqtt', 'set', True)
        self.expect_cure(tracks)

    def test_preloaded_files_need_room_for_one_copy_only(self):
        """Those of another account, or behind a mount, can't be linked."""
        preload = f'{DISK}/storage/preload'
        code, said = self.site.run('sh', '-c', f"""set -e
            mkdir -p {preload}
            mount --bind {preload} {preload}
            for file in $(seq 10); do head -c 900000 /dev/urandom > {preload}/$file.wav; done
            echo '{{"storage_location": "Internal"}}' > {DISK}/settings.json""")
        self.assertEqual((code, said), (0, ''))
        self.addCleanup(self.site.run, 'umount', preload)
        eventually(lambda: len(self.read('db/tracks')) == 10)
        self.assertEqual(len(self.files()), 10)

    def test_deleting_cures_what_another_program_has_filled(self):
        self.grow_database()
        tracks = self.upload(*(sound(5, level) for level in itertools.islice(self.levels, 5)))
        self.fill_up()
        self.expect_cure(tracks)

    def test_what_is_not_written_is_refused_and_taken_back(self):
        old, new = str(uuid.uuid4()), str(uuid.uuid4())
        self.call('db/tracklists', 'create', {'id': old, 'data': library(old)})
        self.call('db/allowApiCallsOverExternalMqtt', 'set', True)
        self.upload(sound(0.1, 1))
        self.grow_database()  # beyond what stays free for it
        before = self.read('db')
        self.fill_up(leaving=1_200_000)

        additions = [
            lambda: self.upload(sound(0.1, 2)),
            lambda: self.upload(sound(0.1, 1), tag='other'),
            lambda: self.call('db/players', 'create', {'id': 'a', 'data': {}}),
            lambda: self.site.expect('trackvault', 'POST', '/internal/center-content', {
                'tracks': {}, 'tracklists': {new: library(new)}, 'trigger_actions': {}})]
        removals = [lambda: self.call('db/allowApiCallsOverExternalMqtt', 'set', False),
                    lambda: self.call(f'db/tracklists/{old}', 'remove')]
        # While the store takes one back, and tries to write again, there may be no room for the next upload itself.
        for call in additions:
            self.assertRaisesRegex(Failed, 'IOError|NotEnoughStorageSpace|FailedToSaveFile', call)
        self.assertTrue(self.read('db') == before)
        eventually(lambda: len(self.files()) == 1)
        for call in removals * 2:
            self.assertRaisesRegex(Failed, 'IOError', call)

        self.site.run('rm', f'{DISK}/filler')
        for call in additions + removals:
            call()
        confirmed = self.read('db')
        self.crash()
        self.assertTrue(self.read('db') == confirmed)


if __name__ == '__main__':
    main()
