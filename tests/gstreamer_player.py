"""A GStreamer application for the tests, which run it inside a site: plays a description and notes what comes out."""

import collections
import ctypes
import hashlib
import threading

import gi

gi.require_version('Gst', '1.0')
from gi.repository import GLib, GObject, Gst

Gst.init(None)
# Made at their first use, which two streaming threads must not meet in.
for name in ('Bin Buffer BufferFlags Element Event EventType Format GhostPad Pad PadProbeInfo PadProbeReturn '
             'PadProbeType Segment State StateChangeReturn PadLinkReturn Structure').split():
    getattr(Gst, name)
threading.Thread(target=GLib.MainLoop().run, daemon=True).start()

MS, NONE = Gst.MSECOND, Gst.CLOCK_TIME_NONE
NTP_EPOCH = 2208988800 * Gst.SECOND
Packet = collections.namedtuple('Packet', 'time running digest key discont')  # stream time and running time
RATE = 16000


class Track:
    """What one pad has brought since its last flush."""

    def __init__(self):
        self.packets, self.references, self.events, self.flushes = [], [], [], []
        self._segment, self.ended = None, threading.Event()

    def note(self, _, info):
        if info.type & Gst.PadProbeType.BUFFER:
            buffer, segment = info.get_buffer(), self._segment
            since = buffer.pts - segment.start
            self.packets.append(Packet(segment.time + since, segment.base + since / segment.rate,
                                       hashlib.md5(buffer.extract_dup(0, buffer.get_size())).hexdigest(),
                                       not buffer.has_flags(Gst.BufferFlags.DELTA_UNIT),
                                       buffer.has_flags(Gst.BufferFlags.DISCONT)))
            return Gst.PadProbeReturn.OK
        event = info.get_event()
        name = Gst.EventType.get_name(event.type)
        if name.startswith('flush'):
            self.flushes.append((name, event.get_seqnum()))
            if name == 'flush-stop':
                self.packets, self.references, self.events = [], [], []
                self.ended.clear()
            return Gst.PadProbeReturn.OK
        self.events.append(name)
        if name == 'segment':
            self._segment = event.parse_segment().copy()
        elif event.has_name('GstOnvifTimestamp'):
            told = event.get_structure().get_value
            self.references.append((told('ntp-offset') - NTP_EPOCH, told('discont')))
        elif name in ('eos', 'segment-done'):
            self.ended.set()
        return Gst.PadProbeReturn.OK


class Player:
    def __init__(self, element='rvsdemuxbin', **properties):
        self.pipeline, self.source = Gst.Pipeline(), Gst.ElementFactory.make(element)
        self.tracks, self.has_pads, self._adding = {}, threading.Event(), threading.Lock()
        for name, value in properties.items():
            self.source.set_property(name, value)
        self.pipeline.add(self.source)
        self._handlers = [self.source.connect('pad-added', self._on_pad),
                          self.source.connect('no-more-pads', lambda _: self.has_pads.set())]

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.pipeline.set_state(Gst.State.NULL)
        for handler in self._handlers:
            self.source.disconnect(handler)

    def _on_pad(self, _, pad):
        with self._adding:
            self._add_track(pad)

    def _add_track(self, pad):
        sink = Gst.parse_launch('fakesink sync=false async=false enable-last-sample=false')
        self.tracks[pad.name] = track = Track()
        kinds = Gst.PadProbeType
        sink.sinkpads[0].add_probe(kinds.BUFFER | kinds.EVENT_DOWNSTREAM | kinds.EVENT_FLUSH, track.note)
        self.pipeline.add(sink)
        sink.sync_state_with_parent()
        pad.link(sink.sinkpads[0])

    def pause(self):
        self.pipeline.set_state(Gst.State.PAUSED)
        assert self.has_pads.wait(20), self.messages()
        self.pipeline.get_state(20 * Gst.SECOND)

    def wait(self):
        """Until every track has ended; its sinks hold nothing back while it is paused either."""
        for name, track in self.tracks.items():
            assert track.ended.wait(20), (name, track.events[-5:], self.messages())

    def play(self):
        self.pause()
        self.pipeline.set_state(Gst.State.PLAYING)
        self.wait()
        self.pipeline.set_state(Gst.State.PAUSED)
        return self

    def seek(self, start, stop=None, on_top=False, flags=Gst.SeekFlags.NONE):
        """Returns its number, once it is accepted. Without a start it moves the stop only. A sink that flushes passes
        none on: one on top of another goes to the element."""
        ends = [(Gst.SeekType.NONE, -1) if time is None else (Gst.SeekType.SET, time) for time in (start, stop)]
        event = Gst.Event.new_seek(1, Gst.Format.TIME, Gst.SeekFlags.FLUSH | flags, *ends[0], *ends[1])
        number = event.get_seqnum()
        return number if (self.source if on_top else self.pipeline).send_event(event) else None

    def flushed(self, number):
        return all(track.flushes[-1:] == [('flush-stop', number)] for track in self.tracks.values())

    def messages(self):
        bus, found = self.pipeline.get_bus(), []
        while message := bus.pop_filtered(Gst.MessageType.ERROR | Gst.MessageType.WARNING):
            error, debug = message.parse_error() if message.type == Gst.MessageType.ERROR else message.parse_warning()
            found.append(f'{error.message} {debug}')
        return found

    def convert(self, time, to_utc):
        """One end of a "ConvertRange". The format "utc" is no value of the enumeration, as Python would want."""
        library = ctypes.CDLL('libgstreamer-1.0.so.0')
        for function in library.gst_structure_new, library.gst_query_new_custom, library.gst_query_get_structure:
            function.restype = ctypes.c_void_p
        formats = [int(Gst.Format.TIME), library.gst_format_get_by_nick(b'utc')][::1 if to_utc else -1]
        enum, int64 = (ctypes.c_size_t(hash(kind)) for kind in (Gst.Format.__gtype__, GObject.TYPE_INT64))
        structure = ctypes.c_void_p(library.gst_structure_new(
            b'ConvertRange', b'src_format', enum, formats[0], b'dest_format', enum, formats[1],
            b'src_start', int64, ctypes.c_int64(time), b'src_stop', int64, ctypes.c_int64(-1), None))
        query = ctypes.c_void_p(library.gst_query_new_custom(int(Gst.QueryType.CUSTOM), structure))
        result = ctypes.c_int64()
        answered = library.gst_element_query(ctypes.c_void_p(hash(self.source)), query)
        library.gst_structure_get_int64(structure, b'dest_start', ctypes.byref(result))
        library.gst_mini_object_unref(query)
        return result.value if answered else None


class Listener(Player):
    """Decodes and plays, as an application does: with a decoder for each pad, and one playsink. `sound` is what a sound
    card would make of it, at RATE: a buffer follows the last one, unless its time is more than 40 ms off. `pictures` has
    the time of each by its digest."""

    def __init__(self, kinds, **properties):
        super().__init__(**properties)
        self.sound, self.pictures, self._segment = bytearray(), {}, None
        ear = Gst.parse_bin_from_description(f'capsfilter caps=audio/x-raw,format=S16LE,channels=1,rate={RATE} ! '
                                             'fakesink name=sink sync=false', True)
        probe = Gst.PadProbeType.BUFFER | Gst.PadProbeType.EVENT_DOWNSTREAM | Gst.PadProbeType.EVENT_FLUSH
        ear.get_by_name('sink').sinkpads[0].add_probe(probe, self._hear)
        playsink = Gst.ElementFactory.make('playsink')
        playsink.set_property('audio-sink', ear)
        eye = Gst.parse_launch('fakesink sync=false')
        eye.sinkpads[0].add_probe(Gst.PadProbeType.BUFFER | Gst.PadProbeType.EVENT_FLUSH, self._see)
        playsink.set_property('video-sink', eye)
        self.pipeline.add(playsink)
        self._sinks = {kind: playsink.request_pad_simple(f'{kind}_sink') for kind in kinds}

    def _add_track(self, pad):
        decoder = Gst.ElementFactory.make('decodebin')
        decoder.connect('pad-added', lambda _, decoded: decoded.link(self._sinks[pad.name[:5]]))
        self.pipeline.add(decoder)
        pad.link(decoder.sinkpads[0])
        decoder.sync_state_with_parent()

    def _hear(self, _, info):
        if info.type & Gst.PadProbeType.BUFFER:
            buffer, end = info.get_buffer(), len(self.sound)
            at = 2 * round(self._segment.to_running_time(Gst.Format.TIME, buffer.pts) * RATE / Gst.SECOND)
            if abs(at - end) <= 2 * RATE // 25:
                at = end
            self.sound += bytes(max(0, at - end))
            self.sound[at:at + buffer.get_size()] = buffer.extract_dup(0, buffer.get_size())
        elif info.get_event().type == Gst.EventType.SEGMENT:
            self._segment = info.get_event().parse_segment().copy()
        elif info.get_event().type == Gst.EventType.FLUSH_STOP:
            self.sound.clear()
        return Gst.PadProbeReturn.OK

    def _see(self, _, info):
        if info.type & Gst.PadProbeType.BUFFER:
            buffer = info.get_buffer()
            self.pictures[hashlib.md5(buffer.extract_dup(0, buffer.get_size())).digest()] = buffer.pts
        elif info.get_event().type == Gst.EventType.FLUSH_STOP:
            self.pictures.clear()
        return Gst.PadProbeReturn.OK

    def wait(self):
        ended = self.pipeline.get_bus().timed_pop_filtered(20 * Gst.SECOND, Gst.MessageType.EOS | Gst.MessageType.ERROR)
        assert ended and ended.type == Gst.MessageType.EOS, ended and ended.parse_error()


class Application(Listener):
    """The same with one decodebin3, and with these kinds of tracks only."""

    def __init__(self, kinds, **properties):
        super().__init__(kinds, **properties)
        self._decoder = Gst.ElementFactory.make('decodebin3')
        self._decoder.connect('pad-added', self._show)
        self.pipeline.add(self._decoder)

    def _show(self, _, pad):
        if pad.direction == Gst.PadDirection.SRC:
            pad.link(self._sinks[pad.name[:5]])

    def _add_track(self, pad):
        if pad.name[:5] in self._sinks:
            first = self._decoder.get_static_pad('sink')
            pad.link(self._decoder.request_pad_simple('sink_%u') if first.is_linked() else first)
