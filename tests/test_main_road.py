"""The main road, from a schedule to sound: the scheduler and the store with its player, as an installer sets them up."""

import datetime
import time
import uuid

from harness import eventually, main
from store import StoreTest, sound


def soon():
    return datetime.datetime.now().replace(microsecond=0) + datetime.timedelta(seconds=2)


class MainRoad(StoreTest):
    site_options = {'programs': ['cuecaster.socket', 'cuecaster.service', 'trackvault.socket', 'trackvault.service']}

    def schedule_between(self, start, end, library):
        interval = {'start': start.time().isoformat(), 'end': end.time().isoformat()}
        self.site.expect('cuecaster', 'PUT', '/configuration/schedules/evening', {
            'niceName': 'Evening', 'owner': 'shop', 'enabled': True,
            'applyTo': [{'service': 'trackvault', 'schedulableInstance': 'shop'}],
            'entries': {'entry': {'activityIds': [library], 'defaultIndex': 0, 'events': {
                'AbsoluteEvents': {'event': {'Interval': interval}}}}}})

    def test_plays_while_it_is_scheduled(self):
        library = str(uuid.uuid4())
        self.call('db/tracklists', 'create', {'id': library, 'data': {
            'tags': {'Specific': [library]}, 'library': True, 'rows': [], 'defaultOrder': 'Linear'}})
        self.upload(sound(10, 1111))
        self.upload(sound(30, 2222), tag=library)
        self.call('db/players', 'create', {'id': 'shop', 'data': {}})
        eventually(lambda: self.site.calls('Register'))

        # The end is set once it plays: a busy machine might miss a short interval altogether.
        start = soon()
        self.schedule_between(start, start + datetime.timedelta(hours=1), library)
        eventually(lambda: self.played(2222))
        self.assertTrue(0 <= time.time() - start.timestamp() < 10, time.time() - start.timestamp())

        end = soon()
        self.schedule_between(start, end, library)
        self.wait_for_player('shop', 'Stopped')
        self.assertTrue(0 <= time.time() - end.timestamp() < 10, time.time() - end.timestamp())
        recording = self.site.directory / 'sound/subdevice-0.wav'

        def silent():
            size = recording.stat().st_size
            time.sleep(0.5)
            return recording.stat().st_size == size
        eventually(silent, 10)
        self.assertFalse(self.played(1111))


if __name__ == '__main__':
    main()
