"""The stored recordings, in a plain folder: the media receiver takes the segments; search and playback hand them out.

    /run/recordings/<disk or destination>/<group>/<recording>/
        recording.json    {"disk", "group", "id", "start", "stop" (null while it is open), "source", "attributes",
                           "tracks": {"V1": {"mime_type", "nominal_duration", "video", "attributes"}}}
        segments.jsonl    a line for each: {"track", "number", "start", "stop", "file"}
        V1-000000.mkv ...

Times are the recorder's texts, 20240131T235959.123Z. What the receiver calls a recording is a group here, and its spans
are the recordings. Nothing is ever deleted, and no span is split.
"""

import contextlib
import datetime
import itertools
import json
import os
import pathlib
import re
import shutil

from dbus_next import Variant
from frame import Refused, Service, method

FOLDER = pathlib.Path('/run/recordings')
RECEIVER = 'com.dizo.MediaReceiver'


def stored(folder=FOLDER):
    """Every recording by its start: its recording.json, with its "folder" and its "segments"."""
    recordings = [{**json.loads(path.read_text()), 'folder': str(path.parent),
                   'segments': [json.loads(line) for line in path.with_name('segments.jsonl').read_text().splitlines()]}
                  for path in folder.glob('*/*/*/recording.json')]
    return sorted(recordings, key=lambda recording: recording['start'])


def _name(text):
    if not re.fullmatch(r'\w[\w.-]*', text):
        raise Refused(f'"{text}" is no name.', 'org.freedesktop.DBus.Error.InvalidArgs')
    return text


def _time(text):
    if not re.fullmatch(r'\d{8}T\d{6}\.\d{3}Z', text):
        raise Refused(f'"{text}" is no time.', 'org.freedesktop.DBus.Error.InvalidArgs')
    return text


class Span:
    """A recording while it is made."""

    def __init__(self, folder, record):
        self.folder, self.record = folder, record
        if folder.exists():
            raise Refused(f'There is a recording {record["id"]} already.')
        folder.mkdir(parents=True)
        (folder / 'segments.jsonl').touch()
        self.save()

    def save(self):
        (self.folder / 'recording.new').write_text(json.dumps(self.record, indent=2) + '\n')
        (self.folder / 'recording.new').rename(self.folder / 'recording.json')

    def add(self, start, stop, track, number, put):
        """`put` makes the segment's file."""
        if track not in self.record['tracks']:
            raise Refused(f'No track {track}.')
        name = f'{track}-{number:06}.{_name(self.record["tracks"][track]["attributes"]["mediatype"])}'
        line = json.dumps({'track': track, 'number': number, 'start': _time(start), 'stop': _time(stop), 'file': name})
        put(self.folder / name)
        with open(self.folder / 'segments.jsonl', 'a') as segments:
            segments.write(line + '\n')


class MediaReceiver(Service):
    NAME = RECEIVER

    def __init__(self, site):
        super().__init__(site)
        self._numbers, self._key_frames_wanted = itertools.count(1), False
        self._open = {}  # by object path or a temporary file's id: its client, and a group's folder, a Span or that file

    def stored(self):
        return stored()

    def want_key_frames(self, wanted):
        self._key_frames_wanted = wanted

    async def connected(self):
        await self.ask_bus('AddMatch', "type='signal',member='NameOwnerChanged',arg2=''")

    def heard(self, signal):
        """What a client leaves open stays as it is; its temporary files go."""
        if signal.member == 'NameOwnerChanged':
            for key in [key for key, (client, _) in self._open.items() if client == signal.body[0]]:
                self._close(key)

    def _new_object(self, call, kind, value):
        path = f'{self.PATH}/{kind}{next(self._numbers)}'
        self._open[path] = call.sender, value
        self.add_object(path, {f'{RECEIVER}.{kind}': {}})
        return path

    def _own(self, call, key):
        client, value = self._open.get(key, (None, None))
        if client != call.sender:
            raise Refused(f'{key} is not open.')
        return value

    def _close(self, key):
        _, value = self._open.pop(key)
        if key in self.objects:
            self.remove_object(key)
        else:
            value.close()

    @method('CreateRecordingWithStorage', 'ssii', 'o')
    def _create(self, call, disk, group, *_):
        return self._new_object(call, 'Recording', FOLDER / _name(disk) / _name(group))

    @method('CreateRecordingWithDestination', 'ssssii', 'o')
    def _create_at_destination(self, call, destination, group, *_):
        return self._create(call, destination, group)

    @method('GetTempFileFd', 's', 'hi')
    def _temp_file(self, call, disk):
        folder = FOLDER / _name(disk)
        folder.mkdir(exist_ok=True)
        number, file = next(self._numbers), open(os.open(folder, os.O_TMPFILE | os.O_RDWR, 0o644), 'rb')
        self._open[number] = call.sender, file
        return open(os.dup(file.fileno()), 'rb'), number

    @method('StartNewSpanWithTracks', 'sssa{ss}a(sssxba{ss})', 'o', f'{RECEIVER}.Recording')
    def _start_span(self, call, recording, start, source, attributes, tracks):
        group = self._own(call, call.path)
        return self._new_object(call, 'Span', Span(group / _name(recording), {
            'disk': group.parent.name, 'group': group.name, 'id': recording, 'start': _time(start), 'stop': None,
            'source': source, 'attributes': attributes,
            'tracks': {_name(name): {'mime_type': mime_type, 'nominal_duration': duration, 'video': video,
                                     'attributes': more} for name, _, mime_type, duration, video, more in tracks}}))

    @method('StopRecording', '', '', f'{RECEIVER}.Recording')
    def _stop_recording(self, call):
        self._own(call, call.path)
        self._close(call.path)

    @method('AddSegment', 'sssisi', 'b', f'{RECEIVER}.Span')
    def _add_segment(self, call, start, stop, track, number, _, temp_file):
        file = self._own(call, temp_file)
        with contextlib.ExitStack() as afterwards:
            descriptors = os.open('/proc/self/fd', os.O_PATH)
            afterwards.callback(os.close, descriptors)
            afterwards.callback(self._close, temp_file)
            self._own(call, call.path).add(start, stop, track, number,
                                           lambda path: os.link(str(file.fileno()), path, src_dir_fd=descriptors))
        return self._key_frames_wanted

    @method('AddSegmentFd', 'sssihs', 'b', f'{RECEIVER}.Span')
    def _add_segment_from(self, call, start, stop, track, number, descriptor, _):
        self._own(call, call.path).add(start, stop, track, number,
                                       lambda path: shutil.copyfile(f'/proc/self/fd/{descriptor}', path))
        return self._key_frames_wanted

    @method('StopSpan', 's', '', f'{RECEIVER}.Span')
    def _stop_span(self, call, stop):
        span = self._own(call, call.path)
        span.record['stop'] = _time(stop)
        span.save()
        self._close(call.path)


# Search and playback. A recording without a segment is not found; one that is still open ends with its last segment.

def _milliseconds(text):
    return round(datetime.datetime.fromisoformat(text).timestamp() * 1000)


def _iso(text):
    return datetime.datetime.fromisoformat(text).isoformat(timespec='milliseconds')


def _playable(**wanted):
    found = [{**recording, 'stop': recording['stop'] or max(segment['stop'] for segment in recording['segments'])}
             for recording in stored() if recording['segments'] and wanted.items() <= recording.items()]
    if not found:
        raise Refused(f'No recording with {wanted}.', 'com.dizo.RecordingSearch1.Error.NotFound')
    return found


def _timeline(disk, group):
    """Each recording of a group with its start and stop, and the group's time at its start, in milliseconds."""
    offset = 0
    for recording in _playable(disk=disk, group=group):
        start, stop = _milliseconds(recording['start']), _milliseconds(recording['stop'])
        yield recording, start, stop, offset
        offset += stop - start


def _codecs(track):
    """A set of attributes for each codec of the track's MIME type; that of the video comes first."""
    told = track['attributes']
    video = {'channel': 'videochannel', 'width': 'videowidth', 'height': 'videoheight',
             'framerate': 'videoframeratefraction'}
    audio = {'channel': 'audiochannel', 'bitrate': 'audiobitspersec', 'samplerate': 'audiosamplespersec'}
    codecs = track['mime_type'].partition('codecs=')[2].strip('"').split(', ')
    return [{'codec': Variant('s', codec),
             **{key: Variant('s', told[name]) if key in ('channel', 'framerate') else Variant('i', int(told[name]))
                for key, name in keys.items() if name in told}}
            for codec, keys in zip(codecs, [video, audio] if 'videowidth' in told else [audio])]


class RecordingSearch(Service):
    NAME = 'com.dizo.RecordingSearch1'
    SEARCH, SEARCH_1 = f'{NAME}.Search', f'{NAME}.Search1'

    def __init__(self, site):
        super().__init__(site)
        self.add_object('/com/dizo/RecordingSearch', {self.SEARCH: {}})

    @method('GetSpanStorage', 's', 's', SEARCH)
    def _storage(self, _, recording):
        return _playable(id=recording)[0]['disk']

    @method('GetGroupDuration', 'ss', 't', SEARCH)
    def _duration(self, _, disk, group):
        return sum(stop - start for _, start, stop, _ in _timeline(disk, group))

    @method('SeekSpanInGroup', 'sst', 'ssst', SEARCH)
    def _seek(self, _, disk, group, time):
        recording, start, stop, offset = [place for place in _timeline(disk, group) if place[3] <= time][-1]
        if time - offset > stop - start:
            raise Refused('That is beyond the end.', 'com.dizo.RecordingSearch1.Error.NotFound')
        return recording['id'], _iso(recording['start']), _iso(recording['stop']), time - offset

    @method('GetGroupOffset', 'sss', 't', SEARCH)
    def _offset(self, _, disk, group, time):
        return sum(min(max(_milliseconds(time), start), stop) - start for _, start, stop, _ in _timeline(disk, group))

    @method('ListSpans', 'sasssssu', 'a(ssss)', SEARCH_1)
    def _list(self, _, disk, groups, after, *rest):
        return [[recording['group'], recording['id'], _iso(recording['start']), _iso(recording['stop'])]
                for recording in _playable(disk=disk) if recording['group'] in groups
                and (not after or _milliseconds(recording['start']) >= _milliseconds(after))][:rest[-1]]

    @method('GetSpanAttributes', 'ss', 'sssa{s(saa{sv})}', SEARCH_1)
    def _attributes(self, _, disk, name):
        recording, = _playable(disk=disk, id=name)
        return _iso(recording['start']), _iso(recording['stop']), recording['source'], {
            name: [track['attributes']['containertype'], _codecs(track)] for name, track in recording['tracks'].items()}


class RecordingPlayback(Service):
    """A segment's line may say how many bytes of a "header" stand before its content."""
    NAME = 'com.dizo.RecordingPlayback1'

    @method('GetSegment', 'ssss', 'hsst', f'{NAME}.Playback1')
    def _segment(self, _, disk, name, track, time):
        recording, = _playable(disk=disk, id=name)
        after = datetime.datetime.fromisoformat(time or '1970-01-01T00:00Z')
        for segment in recording['segments']:
            if segment['track'] == track and datetime.datetime.fromisoformat(segment['stop']) > after:
                # Anew for every call: two tracks of one file must not share an offset.
                file = open(pathlib.Path(recording['folder'], segment['file']), 'rb', buffering=0)
                file.seek(segment.get('header', 0))
                return file, _iso(segment['start']), _iso(segment['stop']), segment['number']
        raise Refused('No such segment.', f'{self.NAME}.Error.SegmentNotFound')


class RecordingManager(Service):
    NAME = 'com.dizo.recording.RecordingManager1'

    @method('GetRecordingGroup', 's', '(sssst)')
    def _group(self, _, group):
        return group, _playable(group=group)[0]['disk'], '', '', 0
