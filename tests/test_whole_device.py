"""One device with all its programs running, each under its own account where root runs the test: a day's work while
the music plays, and then the site's move to a second device."""

import array
import concurrent.futures
import datetime
import itertools
import json
import pathlib
import re

from edge import EdgeTest, id_of
from harness import eventually, main
from paging import A, EVERYWHERE, source
from recordings import RECEIVER
from replication import ACCOUNTS, PATIENCE, Device, form
from volume_controller import CONTROL, Accessory, Signals, accessory_ports, busctl

import sample
from center import Center, schedule
from store import sound

MUSIC, ANNOUNCEMENT = 1111, 2222  # their levels
API, VOLUME = '/quirn/zoa-dezu/api/v1.4', f'volumeControllers/{id_of("zone 0 music")}'
MULTICAST = 'com.dizo.CastWarden', '/com/dizo/CastWarden', 'com.dizo.DeviceConfig1'
EQUALIZER = 'com.dizo.tonectl', '/com/dizo/tonectl/Device/0/Output/0', 'com.dizo.tonectl.EQ'
RATE = 48000


class WholeDevice(EdgeTest):
    site_class, site_options = Device, {'programs': None, 'accounts': ACCOUNTS}

    def test_a_day_and_a_move(self):
        self.site.play_all_day(MUSIC)
        with concurrent.futures.ThreadPoolExecutor(1) as meanwhile:
            recorded = meanwhile.submit(self.record_and_play_back)
            announcements = self.announce()
            self.set_volume()
            self.set_equalizer()
            paging = self.make_paging_source()
            self.make_multicast_source()
            self.click()
            self.sound_a_tone()
            self.site.wait_for_music(MUSIC)
            self.assert_nothing_has_failed(self.site)
            archive = self.site.export()
            self.site.wait_for_music(MUSIC)
            self.move(archive, announcements, paging)
            recorded.result()
        self.assert_nothing_has_failed(self.site)

    def command(self, *words):
        code, output = self.site.run(*words)
        self.assertEqual(code, 0, output)
        return output

    def played_by(self, name):
        """The left channel of that source's subdevice."""
        file = self.site.directory / f'sound/subdevice-{self.site.service("mix_desk", "subdevices")[name]}.wav'
        data = file.read_bytes()[44:] if file.exists() else b''
        return array.array('h', data[:len(data) // 4 * 4])[::2]

    def announce(self):
        """Returns the schedule's id. It has many times, since a busy machine may be late for the first."""
        sample.serve_center(self.site)
        with Center(self.site) as center:
            center.states()
            track, now = center.add_track(sound(0.3, ANNOUNCEMENT)), datetime.datetime.now()
            document = schedule([track], category='Announcements', absoluteOneshotEntries=[
                {'trackId': track['trackId'], 'start': f'{now + datetime.timedelta(seconds=later):%T}',
                 'dayOfTheWeek': f'{now:%A}'} for later in range(2, 900, 3)])
            center.create(document).answer()
            center.call('EnableCenterSchedule', id=document['id'])
            eventually(lambda: 'announcementPlayer' in self.site.service('mix_desk', 'subdevices'), PATIENCE)
            eventually(lambda: self.played_by('announcementPlayer').count(ANNOUNCEMENT) >= 0.3 * RATE, PATIENCE)
        return document['id']

    def set_volume(self):
        self.expect(200, 'PATCH', VOLUME, {'volume': 75})
        self.assertEqual(self.leader.record('classSettings', id_of('zone 0 music'))['gainOffset'], -15)

    def set_equalizer(self):
        band = {'type': 'peaking', 'freq': 1000, 'gain': 6, 'q': 1}
        busctl(self.site, 'call', *EQUALIZER, 'Set', 's', json.dumps({'bands': [band], 'enabled': True}))
        chip = (self.site.directory / 'run/tonecore_sim/told').read_text()
        self.assertIn('eq_write_band d0o0 1 0 0 1.04395308', chip)  # that band's first coefficient

    def make_paging_source(self):
        made = self.expect(201, 'POST', 'pagingSources', source('lineIn', name='Desk', destinations=EVERYWHERE))
        zone, = (zone for zones in self.leader.site().values() for zone in zones if zone.get('niceName') == 'Desk'
                 and 'childDevices' in zone)
        self.assertEqual([device['id'] for device in zone['childDevices']], EVERYWHERE['devices'])
        self.assertEqual(self.leader.devices()[A]['parameters']['AudioSource.A0.AudioSupport'], 'yes')
        return made

    def make_multicast_source(self):
        hall = {'label': 'Hall', 'ipAddress': '239.1.2.3', 'port': 6000}
        for method, path, data in ('Set', 'enabled', True), ('Add', '', hall):
            succeeded, reply = busctl(self.site, 'call', *MULTICAST, method, 'ssss', '', '', path,
                                      json.dumps({'data': data}))
            self.assertTrue(succeeded, reply)
        desk = self.site.service('mix_desk', 'state')
        self.assertEqual(desk['owner'], 'castwarden')
        self.assertIn('239.1.2.3', str(desk['received']['Sources'][json.loads(reply)['data']['id']]))

    def click(self):
        accessory = Accessory(self.site)
        accessory.plug()
        busctl(self.site, 'call', *CONTROL, 'SetMode', 's', 'on')
        eventually(lambda: len(accessory_ports(self.site)) == 6, PATIENCE)
        with Signals(self.site, 'IOStateChanged') as ports:
            accessory.click('mute')
            self.assertEqual(ports.next(), [[[1005, 'closed', -1], [1005, 'open', -1]]])

    def sound_a_tone(self):
        def raised():
            lines = map(json.loads, (self.site.directory / 'run/analytics/events').read_text().split('\n')[:-1])
            return {line['event'] for line in lines
                    if 'event' in line and (line['data'].get('Detected') or line['data'].get('triggered'))}
        self.assertFalse(raised() & {'Alarm', 'Tone1000'})
        self.command('play-into-microphone')
        eventually(lambda: raised() >= {'Alarm', 'Tone1000'})

    def record_and_play_back(self):
        """The audio daemon's microphone hears a tone that rises from 220 Hz by 22.2 Hz a second."""
        said = self.command('record', '10', '-o', f'{RECEIVER}&video=0&audiocodec=opus')
        self.assertNotIn('warning', said)
        recording = pathlib.Path(said.splitlines()[-1]).parent.name
        self.command('gst-launch-1.0', 'rvsdemuxbin', f'recording-id={recording}', '!', 'opusdec', '!', 'audioconvert',
                     '!', 'audio/x-raw,channels=2', '!', 'ivroaudiosink', 'source-id=recording', 'buffer-time=2000000')
        played = self.played_by('recording')
        waves = [at for at, (one, next) in enumerate(itertools.pairwise(played)) if one < 1000 <= next]
        self.assertAlmostEqual(len(waves), 10 * (220 + 111), delta=50)
        self.assertAlmostEqual(RATE * 10 / (waves[-10] - waves[-20]), 220 + 222, delta=5)

    def move(self, archive, announcements, paging):
        with Device(**self.site_options) as second:
            try:
                reply = second.upload(form(archive))
                self.assertEqual(reply.status, 200, reply.body)
                self.assertEqual(second.request('POST', '/import/commit').status, 200)
                second.wait_for_music(MUSIC)
                second.wait_for_music(ANNOUNCEMENT)
                self.assertEqual(second.expect('web', 'GET', f'{API}/{VOLUME}').json()['volume'], 75)
                self.assertEqual(second.expect('web', 'GET', f'{API}/pagingSources/{paging["id"]}').json(), paging)
                with Center(second) as center:
                    self.assertEqual(center.states(), {announcements: 'Done'})
                self.assert_nothing_has_failed(second)
            except Exception:
                second.print_logs()
                raise

    def assert_nothing_has_failed(self, site):
        ends = re.findall(r'.*: ended with [^0].*|.*killed', site.log('site'))
        self.assertEqual([end for end in ends if not re.fullmatch('sitewright.* -15', end)], [])  # stand-ins' stops


if __name__ == '__main__':
    main()
