"""What test_gstreamer.py runs inside its site, over its recordings: gstreamer_checks.py NAME[,NAME...] ARGUMENT..."""

import array
import functools
import itertools
import json
import pathlib
import random
import sys
import threading
import time

from gstreamer_player import MS, RATE, Application, Gst, Listener, Player
from harness import eventually
from recordings import probe, seconds, stored


def recordings_of(name):
    """A group's, or the one."""
    found = [recording for recording in stored() if name in (recording['id'], recording['group'])]
    return found, {'recording-id' if found[0]['id'] == name else 'recording-group-id': name}


def utc(text):
    return round(seconds(text) * 1000) * MS


def road(name):
    """Every packet comes once, at its time."""
    recordings, properties = recordings_of(name)
    stored_packets, probe_once = {'audio_0': [], 'video_0': []}, functools.cache(probe)  # a group holds copies
    for recording in recordings:
        for segment in recording['segments']:
            content = pathlib.Path(recording['folder'], segment['file']).read_bytes()[segment.get('header', 0):]
            for kind, packets in probe_once(content).items():
                stored_packets[f'{kind}_0'] += [packet.digest for packet in packets]
    with Player(**properties) as player:
        tracks = player.play().tracks
        assert set(tracks) == {pad for pad, packets in stored_packets.items() if packets}, tracks
        for pad, track in tracks.items():
            assert [packet.digest for packet in track.packets] == stored_packets[pad], (pad, len(track.packets))
            assert all(packet.time == packet.running for packet in track.packets), pad
            steps = [after.time - before.time for before, after in zip(track.packets, track.packets[1:])]
            borders = len(recordings) - 1  # the streams of one recording begin and end apart
            usual = sorted(steps)[len(steps) // 2]
            assert sum(abs(step - usual) > 3 * MS for step in steps) <= borders, (pad, sorted(set(steps)))
            assert [discont for _, discont in track.references] == [False] + [True] * borders, track.references
            # What a decoder takes for a new beginning comes with a new recording only.
            assert [track.events.count(name) for name in ('stream-start', 'segment')] == [1, borders + 1], track.events
            assert sum(packet.discont for packet in track.packets) == borders + 1, pad
            assert all(0 <= told - utc(recording['start']) < 500 * MS
                       for (told, _), recording in zip(track.references, recordings)), track.references
        assert not (messages := player.messages()), messages

    # Known recordings are converted locally, the others by the services.
    with Player(**properties) as fresh:
        fresh.pipeline.set_state(Gst.State.READY)
        for asked in player, fresh:
            offset = 0
            for recording in recordings:
                assert asked.convert(offset + 123 * MS, to_utc=True) == utc(recording['start']) + 123 * MS
                assert asked.convert(utc(recording['start']) + 123 * MS, to_utc=False) == offset + 123 * MS
                assert offset == 0 or asked.convert(utc(recording['start']) - MS, to_utc=False) == offset
                offset += utc(recording['stop']) - utc(recording['start'])


def check_sought(pad, track, whole, start, stop, exact, lag):
    """`whole` is what the pad brings without a seek. A track of its own that began `lag` after its recording counts
    its packets' times from its own start, and so may end that much before a stop."""
    got, where = track.packets, (pad, start, stop, track.packets[:2], track.events)
    wanted = [packet.digest for packet in whole if start + MS <= packet.time < (stop or Gst.CLOCK_TIME_NONE) - lag - MS]
    if not got:
        assert not wanted, where
        return
    first = min((index for index, packet in enumerate(whole) if packet.digest == got[0].digest),
                key=lambda index: (whole[index].time > got[0].time + MS, abs(whole[index].time - got[0].time)))
    came = whole[first:first + len(got)]
    assert [packet.digest for packet in got] == [packet.digest for packet in came], where
    assert set(wanted) <= {packet.digest for packet in got}, where
    assert stop is None or came[-1].time < stop + 300 * MS, where
    if pad == 'audio_0':
        assert came[0].time >= start - MS, where
    else:
        assert got[0].key, where
    for packet, original in zip(got, came):
        assert abs(packet.time - (max(original.time, start) if exact else original.time)) <= MS, (where, packet)
        assert not exact or abs(packet.running - (packet.time - start)) <= MS, (where, packet)


def seeks(name, count=25):
    recordings, properties = recordings_of(name)
    with Player(**properties) as player:
        whole = {pad: track.packets for pad, track in player.play().tracks.items()}
    borders, offset = [], 0
    for recording in recordings:
        borders += [offset + utc(segment['stop']) - utc(recording['start']) for segment in recording['segments']]
        offset += utc(recording['stop']) - utc(recording['start'])
    exact = list(whole) != ['video_0']
    lag = max(utc(segment['start']) - utc(recordings[0]['start']) for segment in recordings[0]['segments']
              if segment['number'] == 0)
    chance = random.Random(f'{name}{count}')

    def some_time():
        return chance.choice([0, chance.choice(borders), *(chance.randrange(offset) for _ in range(4))])

    with Player(**properties) as player:
        player.pause()
        assert player.seek(offset + 1) is None
        for _ in range(count):
            for on_top in range(chance.choice([1, 1, 2, 3])):
                time.sleep(chance.random() * 0.01)
                start, stop = sorted([some_time(), some_time()])
                stop = stop if stop > start and chance.random() < 0.5 else None
                number = player.seek(start, stop, on_top)
                assert number, (start, stop)
            assert player.source.srcpads[0].query_position(Gst.Format.TIME)[1] >= (start if exact else 0)
            eventually(lambda: player.flushed(number), 20)
            if chance.random() < 0.7:
                player.pipeline.set_state(Gst.State.PLAYING)
                player.wait()
                player.pipeline.set_state(Gst.State.PAUSED)
                for pad, track in player.tracks.items():
                    check_sought(pad, track, whole[pad], start, stop, exact, lag)
        for track in player.tracks.values():
            assert [kind for kind, _ in track.flushes] == ['flush-start', 'flush-stop'] * (len(track.flushes) // 2)
        assert not (messages := player.messages()), messages


class Patient(Player):
    """Links no pad by itself."""

    def _on_pad(self, *_):
        pass


def linked_late(name):
    """The picture of a film whose sound has played without it misses nothing, nor does a track that has data while an
    application is about to link what it was shown."""
    class Sound(Player):
        def _add_track(self, pad):
            if pad.name == 'audio_0':
                super()._add_track(pad)

    def link(source):
        shown.set()
        time.sleep(0.1)
        for pad in source.srcpads:
            whole._add_track(pad)

    shown, (_, properties) = threading.Event(), recordings_of(name)
    with Patient(**properties) as whole, Sound(**properties) as player:
        whole.source.connect('no-more-pads', link)
        whole.pipeline.set_state(Gst.State.READY)
        for element in whole.source.children:
            element.connect('no-more-pads', lambda _: shown.wait(20))  # a demuxer's data follow
        whole.pipeline.set_state(Gst.State.PLAYING)
        eventually(lambda: len(whole.tracks) == 2, 20)
        whole.wait()
        player.play()
        Player._add_track(player, player.source.get_static_pad('video_0'))
        player.play()
        seen, stored_packets = ([(packet.digest, packet.time) for packet in played.tracks['video_0'].packets]
                                for played in (player, whole))
        assert seen == stored_packets, (len(seen), len(stored_packets))
        assert not (messages := player.messages() + whole.messages()), messages


def sought_at_once(name):
    """A player that seeks before it has any pad is told the end, also where one track has nothing left, or never had. It
    links each pad as it comes, or all of them at last."""
    recordings, properties = recordings_of(name)
    length = sum(utc(recording['stop']) - utc(recording['start']) for recording in recordings)
    ranges = (1000 * MS, None), (length - 500 * MS, None), (length - 800 * MS, length - 400 * MS)
    for kind, (start, stop) in itertools.product([Player, Patient], ranges):
        with kind(**properties) as player:
            if kind == Patient:
                player.source.connect('no-more-pads', lambda source: [*map(player._add_track, source.srcpads)])
            player.pipeline.set_state(Gst.State.PAUSED)
            assert player.seek(start, stop, on_top=True, flags=Gst.SeekFlags.SEGMENT)
            eventually(lambda: player.has_pads.is_set() and all(pad.is_linked() for pad in player.source.srcpads), 20)
            player.pipeline.set_state(Gst.State.PLAYING)
            assert player.pipeline.get_bus().timed_pop_filtered(20 * Gst.SECOND, Gst.MessageType.EOS), (kind, start, stop)


def sought_behind_loss(name):
    """A player whose recording has lost its first file is told so, and plays the last one."""
    (recording,), properties = recordings_of(name)
    with Player(**properties) as player:
        player.pipeline.set_state(Gst.State.PAUSED)
        eventually(player.messages, 20)
        assert player.seek(utc(recording['segments'][-1]['start']) - utc(recording['start']), on_top=True)
        eventually(lambda: player.tracks, 20)
        assert player.play().tracks['audio_0'].packets


def applied(name, *kinds):
    """An application plays it, or one of its tracks, to the end: again, and after one seek and several in a row."""
    (recording,), properties = recordings_of(name)
    length = utc(recording['stop']) - utc(recording['start'])
    for wanted in {kinds, kinds[:1], kinds[-1:]}:
        with Application(wanted, **properties) as player:
            player.play()
            whole = dict(player.pictures)
            for starts in [0], [length // 2], [length // 5, length * 2 // 3, length // 3 + 50 * MS]:
                for start in starts:
                    assert player.seek(start, length), (wanted, starts)
                player.pipeline.get_state(20 * Gst.SECOND)
                player.pipeline.set_state(Gst.State.PLAYING)
                player.wait()
                player.pipeline.set_state(Gst.State.PAUSED)
                if 'audio' in wanted:
                    missing = (length - start) / Gst.SECOND - len(player.sound) / 2 / RATE
                    assert abs(missing) < 0.15, (wanted, starts, missing)
                if 'video' in wanted:
                    late = {time - whole[digest] for digest, time in player.pictures.items() if whole[digest] > start}
                    assert late and max(map(abs, late)) < 50 * MS, (wanted, starts, late)


def heard(name, *kinds):
    """A player hears the audio daemon's tone, of 220 Hz and rising, as long as it was recorded and without a click."""
    (recording,), properties = recordings_of(name)

    def tone(length):
        samples = array.array('h', player.sound)
        assert abs(len(samples) / RATE - length) < 0.15, len(samples) / RATE  # video may end a frame later
        samples = samples[RATE // 10:-RATE // 10]
        rises = [at for at, (before, after) in enumerate(zip(samples, samples[1:])) if before < 0 <= after]
        assert (hole := max((after - before, before / RATE) for before, after in zip(rises, rises[1:])))[0] < 80, hole
        return samples

    with Listener(kinds, **properties) as player:
        player.play()
        samples = tone(seconds(recording['stop']) - seconds(recording['start']))
        bends = [abs(before - 2 * sample + after) for before, sample, after in zip(samples, samples[1:], samples[2:])]
        assert max(bends) < 500, (max(bends), bends.index(max(bends)) / RATE)

        player.sound.clear()
        assert player.seek(500 * MS, 3000 * MS)
        eventually(lambda: player.sound, 20)
        player.pipeline.get_state(20 * Gst.SECOND)
        assert player.seek(None, 4500 * MS)
        player.play()
        tone(4)
        assert not (messages := player.messages()), messages


def interrupted(name, count):
    """It is stopped at any moment, and begins anew."""
    _, properties = recordings_of(name)
    for _ in range(int(count)):
        with Player(**properties) as player:
            player.pipeline.set_state(Gst.State.PAUSED)
            time.sleep(random.random() * 0.05)
            player.seek(random.randrange(2000 * MS))
            time.sleep(random.random() * 0.01)
            player.pipeline.set_state(random.choice([Gst.State.PLAYING, Gst.State.READY]))
            time.sleep(random.random() * 0.02)


def told(name):
    """Prints how many packets came, and the messages."""
    with Player(**recordings_of(name)[1]) as player:
        player.pipeline.set_state(Gst.State.PLAYING)
        messages = []
        eventually(lambda: messages.extend(player.messages()) or messages or
                   player.tracks and all(track.ended.is_set() for track in player.tracks.values()), 20)
        print(json.dumps([sum(len(track.packets) for track in player.tracks.values()), messages + player.messages()]))


def capture(device, rate):
    """Prints "ready", then the words of "is-active" and the strongest pitch that came while it was."""
    pipeline = Gst.parse_launch(f'capbin name=bin device={device} latency-time=100000 buffer-time=2000000 '
                                f'caps=audio/x-raw,format=S16LE,channels=1,rate={rate} ! fakesink name=sink sync=false')
    words, sound = [], bytearray()
    pipeline.get_by_name('bin').connect('is-active', lambda _, active: words.append(active))
    pipeline.get_by_name('sink').sinkpads[0].add_probe(Gst.PadProbeType.BUFFER, lambda _, info: sound.extend(
        info.get_buffer().extract_dup(0, info.get_buffer().get_size())) or Gst.PadProbeReturn.OK)
    pipeline.set_state(Gst.State.PLAYING)
    eventually(lambda: sound)
    print('ready', flush=True)
    eventually(lambda: False in words, 30)
    pipeline.set_state(Gst.State.NULL)
    samples = memoryview(sound).cast('h')
    rises = [index for index in range(1, len(samples)) if samples[index - 1] < 1000 <= samples[index]]
    periods = sorted(after - before for before, after in zip(rises, rises[20:]))
    print(json.dumps([words, round(20 * int(rate) / periods[len(periods) // 2], -1)]))


def changed_device():
    """A bin goes from a loopback to a plain card while a handler of "is-active" waits for that."""
    heard, changed, in_time = threading.Event(), threading.Event(), []
    capbin = Gst.parse_launch('capbin device=hw:1,1,7')
    capbin.set_state(Gst.State.READY)
    handler = capbin.connect('is-active', lambda *_: (heard.set(), in_time.append(changed.wait(20))))
    player = Gst.parse_launch('audiotestsrc ! alsasink device=hw:1,0,7')
    player.set_state(Gst.State.PLAYING)
    assert heard.wait(20)
    capbin.disconnect(handler)
    capbin.set_state(Gst.State.NULL)
    capbin.set_property('device', 'hw:0')
    assert capbin.set_state(Gst.State.READY) == Gst.StateChangeReturn.SUCCESS
    changed.set()
    assert eventually(lambda: in_time) == [True]
    for element in capbin, player:
        element.set_state(Gst.State.NULL)


if __name__ == '__main__':
    for check in sys.argv[1].split(','):
        globals()[check](*sys.argv[2:])
