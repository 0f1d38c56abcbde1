"""The first start after a firmware upgrade, on files of the oldest formats."""

import contextlib
import json
import sqlite3
import unittest

from harness import main
from replication import ACCOUNTS, Device

LEVEL = 1111  # of the music
SERVICES = 'cuecaster.service', 'trackvault.service', 'zoa-edge-api.service'


def first_schedules(current):
    def first(schedule):
        return {'applyTo': schedule['applyTo'], 'entries': {
            name: {'activityId': entry['activityIds'][0], 'events': entry['events']}
            for name, entry in schedule['entries'].items()}}
    schedules = current['schedulerConfig']['schedules']
    return {'dateClassifications': {}, 'schedules': {id: first(schedule) for id, schedule in schedules.items()}}


def first_content(current):
    """Tracks had no ids of their own, and tracklists no order."""
    signatures = {id: track.pop('signature') for id, track in current['tracks'].items()}
    for tracklist in current['tracklists'].values():
        del tracklist['defaultOrder']
        for row in tracklist['rows']:
            row['trackId'] = signatures[row['trackId']]
    return {'tracks': {signatures[id]: track for id, track in current['tracks'].items()},
            'players': {id: {'tags': []} for id in current['players']},
            **{name: current[name] for name in ('tracklists', 'streams', 'triggerActions')}}


class Upgrade(unittest.TestCase):
    def test_the_music_plays_on(self):
        device = self.enterContext(Device(programs=[*SERVICES], accounts=ACCOUNTS))
        self.addCleanup(lambda: self._outcome.success or device.print_logs())
        device.play_all_day(LEVEL)
        for service in SERVICES:
            device.stop_unit(service)

        folder = device.directory / 'vereviz'
        for name, first in ('cuecaster/config.json', first_schedules), ('trackvault/db.json', first_content):
            (folder / name).write_text(json.dumps(first(json.loads((folder / name).read_text()))))
        (folder / 'zuzov-idiz/data_store.json').write_text(
            '{"SonveraDezu": {"audioProfiles": {"latency": {"paging": "ultraLow"}}}}')
        with contextlib.closing(sqlite3.connect(folder / 'zoa-edge-api/db.sqlite')) as database, database:
            database.execute("""UPDATE zoa_dezu_system SET value = '"V1"' WHERE id = 'version'""")

        for service in SERVICES:
            device.start_unit(service)
        device.wait_for_music(LEVEL)
        with contextlib.closing(sqlite3.connect(folder / 'zoa-edge-api/db.sqlite')) as database:
            self.assertIn('"ultraLow"', str(database.execute('SELECT * FROM zoa_dezu_collections').fetchall()))


if __name__ == '__main__':
    main()
