#include <fcntl.h>
#include <gst/base/gstbasesrc.h>

#include "base/file_descriptor.h"
#include "base/tests/support.h"
#include "gst/rvs/fd_source.h"
#include "gst/rvs/service_texts.h"
#include "gst/rvs/timeline.h"
#include "gst/support/element.h"

namespace gst::rvs {
namespace {

constexpr Time s = GST_SECOND;

struct Rvs : testing::Test {
  static void SetUpTestSuite() {
    g_setenv("GST_REGISTRY_DISABLE", "yes", true);
    gst_init(nullptr, nullptr);
  }
};

TEST_F(Rvs, ARecordingThatHoldsATimeWinsOverAGap) {
  RecordingData group("disk", "group", {"z", 100 * s, 110 * s}, {}, 30 * s);
  group.add_span({"y", 200 * s, 210 * s, 10 * s, "z"});
  group.add_span({"x", 300 * s, 310 * s, 20 * s, "y"});
  const Time cases[][2]{{99 * s, no_time}, {110 * s, 10 * s}, {150 * s, 10 * s},
                        {205 * s, 15 * s}, {250 * s, 20 * s}, {311 * s, no_time}};
  for (const auto& [utc, stream_time] : cases) EXPECT_EQ(group.utc_to_stream(utc), stream_time) << utc / s;
  EXPECT_EQ(group.stream_to_utc(10 * s), 200 * s);
  EXPECT_EQ(group.stream_to_utc(30 * s), no_time);
  EXPECT_EQ(RecordingData("disk", "", {"z", 100 * s, 110 * s}, {}).stream_to_utc(11 * s), 110 * s);
}

TEST_F(Rvs, TracksAreKnownByTheirCapsInRecordingsOfTheOtherKind) {
  const auto tracks = [](const char* name) {
    const std::string table = "{'" + std::string(name) + R"(': ('mp4', [{'codec': <'mp4a.40.2'>, 'channel': <'1'>},
        {'codec': <'raw'>}, {'bitrate': <1>}, {'codec': <'avc1.640028'>, 'framerate': <'30:0'>}])})";
    return read_tracks(glib_support::Variant(g_variant_parse(nullptr, table.c_str(), nullptr, nullptr, nullptr)).get());
  };
  RecordingData group("disk", "group", {"20240105_134501_a1b2"}, tracks("V1"));
  ASSERT_EQ(group.tracks.size(), 2);
  const char* const encrypted = "application/x-cenc, original-media-type=(string)video/x-h264";
  EXPECT_TRUE(TrackData{.caps = Caps(gst_caps_from_string(encrypted))}.is_video());
  EXPECT_TRUE(group.tracks[0].is_video());
  EXPECT_EQ(group.track_name(group.tracks[1], "20240105_134501_a1b2_0123456789ab"), "V1");
  EXPECT_EQ(group.track_name(group.tracks[1], "20240105_134501_a1b"), std::nullopt);
  group.add_aliases(tracks("other"));
  EXPECT_EQ(group.track_name(group.tracks[1], "20240105_134501_a1b"), "other");
}

TEST_F(Rvs, TimesNeedAZone) {
  EXPECT_EQ(clocktime_to_iso8601(1'500'000), "1970-01-01T00:00:00.001500Z");
  EXPECT_EQ(iso8601_to_clocktime("1970-01-01T01:00:01.5+01:00"), 1'500'000'000u);
  EXPECT_EQ(iso8601_to_clocktime(""), no_time);
  EXPECT_FALSE(iso8601_to_clocktime("1970-01-01T00:00:00"));
}

TEST_F(Rvs, OneSegmentHoldsWhileNothingIsMissing) {
  const struct {
    const char* recording;
    Time start, stop, stream_time;
    bool new_segment;
  } files[]{{"a", 100 * s, 102 * s, 0, true},
            {"a", 102 * s, 104 * s, 2 * s, false},
            {"a", 106 * s, 107 * s, 6 * s, true},  // behind a lost file
            {"b", 200 * s, 202 * s, 7 * s, true},
            {"b", 202 * s, 204 * s, 9 * s, false}};
  Timeline timeline(60 * s, false);
  GstSegment demuxed;
  gst_segment_init(&demuxed, GST_FORMAT_TIME);
  for (const auto& file : files) {
    timeline.begin_file({file.recording, file.start, file.stop, file.stream_time}, file.stream_time);
    const GstSegment* const segment = timeline.place(demuxed);
    EXPECT_EQ(segment != nullptr, file.new_segment) << file.start / s;
    EXPECT_EQ(segment ? segment->start : file.stream_time, file.stream_time) << file.start / s;
    EXPECT_EQ(timeline.stamp(0), file.stream_time) << file.start / s;
    EXPECT_EQ(timeline.take_continuation(), !file.new_segment) << file.start / s;
  }
}

TEST_F(Rvs, TailFillsTheRangeFromTheLastFileOn) {
  Timeline timeline(60 * s, false);
  timeline.begin_seek({.rate = 2, .start = 12 * s});
  EXPECT_EQ(timeline.tail()->start, 12 * s);
  timeline.begin_file({"later", 500 * s, 515 * s, 30 * s}, 30 * s);
  GstSegment demuxed;
  gst_segment_init(&demuxed, GST_FORMAT_TIME);
  EXPECT_EQ(timeline.place(demuxed)->base, 9 * s);
  EXPECT_EQ(timeline.tail()->start, 12 * s);  // nothing has come of it yet
  EXPECT_EQ(timeline.judge(30 * s, no_time, true), Timeline::Verdict::PassAsFirst);
  const GstSegment tail = *timeline.tail();
  EXPECT_EQ(std::tuple(tail.start, tail.duration, tail.base), std::tuple(45 * s, 15 * s, 33 * s / 2));
}

TEST_F(Rvs, ContentBeginsWhereTheDescriptorStood) {
  constexpr off_t header = 5ll << 30;
  const base::TemporaryDirectory folder;
  base::FileDescriptor file(::open((folder / "segment").c_str(), O_RDWR | O_CREAT, 0600));
  ASSERT_EQ(::pwrite(file.get(), "content", 7, header), 7);
  ::lseek(file.get(), header, SEEK_SET);
  const Element source = share(GST_ELEMENT_CAST(g_object_new(fd_source_type(), "fd", file.release(), nullptr)));
  ASSERT_TRUE(gst_element_set_state(source.get(), GST_STATE_READY));
  set(source.get(), "fd", 1);  // too late: it stays ours
  GstPad* const pad = GST_BASE_SRC_PAD(source.get());
  ASSERT_TRUE(gst_pad_activate_mode(pad, GST_PAD_MODE_PULL, true));
  base::Owned<GstBuffer, release_mini_object> buffer;
  ASSERT_EQ(gst_pad_get_range(pad, 3, 100, base::out(buffer)), GST_FLOW_OK);
  EXPECT_EQ(gst_buffer_get_size(buffer.get()), 4);
  EXPECT_EQ(gst_buffer_memcmp(buffer.get(), 0, "tent", 4), 0);
  EXPECT_EQ(gst_pad_get_range(pad, 7, 100, base::out(buffer)), GST_FLOW_EOS);
  gst_pad_set_active(pad, false);
  gst_element_set_state(source.get(), GST_STATE_NULL);
}

}  // namespace
}  // namespace gst::rvs
