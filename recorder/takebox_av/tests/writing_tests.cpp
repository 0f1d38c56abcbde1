#include <csignal>
#include <fcntl.h>
#include <future>
#include <gtest/gtest.h>
#include <openssl/pem.h>
#include <set>
#include <sys/socket.h>
#include <thread>

#include "base/file_descriptor.h"
#include "base/tests/support.h"
#include "recorder/takebox_av/buffer/packet_buffer.h"
#include "recorder/takebox_av/common/time_texts.h"
#include "recorder/takebox_av/encryption/encryption_data.h"
#include "recorder/takebox_av/recording/recording_control.h"
#include "recorder/takebox_av/segments/segment_writer.h"
#include "recorder/takebox_av/takebox_av.h"
#include "recorder/takebox_av/tests/support.h"

namespace recorder {
namespace {

using namespace std::chrono_literals;

TEST(SegmentLimits, WhenASegmentEnds) {
  const struct {
    int forced, seconds, bytes;
    bool due, by_duration, hard;
  } cases[] = {
      {0, 14, 50, false, false, false}, {0, 15, 50, true, true, false},   {0, 15, 9, false, false, false},
      {0, 30, 9, true, true, true},     {0, 4, 100, false, false, false}, {0, 5, 100, true, false, false},
      {0, 0, 200, true, false, true},   {10, 9, 50, false, false, true},  {10, 10, 0, true, true, true},
  };
  takebox_av_parameters parameters{};
  set_segment_limits(parameters, {5, 15, 30}, {10, 100, 200});
  for (const auto& row : cases) {
    parameters.force_duration_s = row.forced;
    const SegmentEnd end = check_segment_end(parameters, row.seconds * second + 999'999, row.bytes);
    EXPECT_EQ(std::tie(end.due, end.by_duration, end.hard), std::tie(row.due, row.by_duration, row.hard))
        << &row - cases;
  }
}

// A writer of H.264 and AAC, through the library's C functions, with an output that names a file or has a descriptor.
class Writer : public testing::Test, protected output_interface {
 protected:
  Writer() : output_interface{} {
    create_recording = [](auto...) { return "V1"; };
    start_new_segment = [](auto...) { return g_strdup("name"); };
    get_segment_filename = [](output_interface* table, const char*, gboolean* is_descriptor) {
      auto& self = *static_cast<Writer*>(table);
      *is_descriptor = bool(self.descriptor);
      return self.descriptor ? g_strdup_printf("fd:%d", self.descriptor.get())
                             : g_strdup((self.folder / "segment").c_str());
    };
    set_segment_stop_time = [](output_interface* self, const char*, GDateTime* end, gboolean) -> gboolean {
      static_cast<Writer*>(self)->ends.push_back(instant_of(end));
      return true;
    };
  }

  void begin() {
    writer.reset(takebox_av_data_create(2, video.get(), audio.get(), this, nullptr, &parameters));
    ASSERT_TRUE(takebox_av_create_recording_entry(writer.get(), packet_of({.wall_clock = 1000 * second}).get(),
                                                  &parameters, nullptr));
  }

  // One frame, which is many NAL units, and audio that lasts longer than it.
  void write_segment(int number, bool final, int units = 1) {
    Packet frame = packet_of({.time = number * second, .size = units * 40});
    for (int unit = 0; unit < units; ++unit) std::copy_n("\0\0\1\x65", 4, frame->data + unit * 40);
    ASSERT_TRUE(takebox_av_start_new_segment(writer.get(), frame.get()));
    ASSERT_TRUE(takebox_av_write_frame(writer.get(), frame.get(), {1, second}));
    const Packet sound = packet_of({.time = number * second, .duration = second + 20'000, .stream = 1});
    ASSERT_TRUE(takebox_av_write_frame(writer.get(), sound.get(), {1, second}));
    ASSERT_TRUE(takebox_av_end_current_segment(writer.get(), &parameters, final, nullptr));
  }

  const base::TemporaryDirectory folder;
  base::FileDescriptor descriptor;
  const glib_support::HashTable video = settings_of({{"codec", "h264"}, {"width", "64"}, {"height", "64"}});
  const glib_support::HashTable audio =
      settings_of({{"codec", "aac"}, {"samplerate", "48000"}, {"nbrofchannels", "1"}, {"extradata", "\x11\x88"}});
  takebox_av_parameters parameters{.container_format = "matroska"};
  base::Owned<takebox_av_data, takebox_av_data_free> writer;
  std::vector<std::int64_t> ends;
};

TEST_F(Writer, TheClockFollowsStreamZeroUntilTheLastSegment) {
  begin();
  for (int number : {0, 1, 2}) write_segment(number, number == 2);
  EXPECT_EQ(ends, (std::vector{1001 * second, 1002 * second, 1003 * second + 20'000}));
}

TEST_F(Writer, AfterALossTheNextSegmentIsDatedByItsTimeStamps) {
  begin();
  for (int number : {0, 3, 4}) write_segment(number, number == 4);
  EXPECT_EQ(ends, (std::vector{1001 * second, 1004 * second, 1005 * second + 20'000}));

  Packet frame = packet_of({.time = 5 * second});
  ASSERT_TRUE(writer->start_new_segment(*frame));
  ASSERT_TRUE(writer->write_frame(*frame, {1, second}));
  EXPECT_EQ(writer->end_current_segment(false, 9 * second), 4 * second - 20'000);  // it lasts until the next one
}

TEST_F(Writer, ATimeThatIsNoLaterThanTheLastEndsNothing) {
  for (const char* container : {"matroska", "mp4", "cmaf"}) {
    parameters.container_format = container;
    begin();
    Packet first = packet_of({});
    ASSERT_TRUE(writer->start_new_segment(*first));
    for (const int time : {0, 20'000, 20'000, 15'000, 40'000}) {
      const Packet frame = packet_of({.time = time}), sound = packet_of({.time = time, .stream = 1});
      EXPECT_TRUE(writer->write_frame(*frame, {1, second})) << container << " " << time;
      EXPECT_TRUE(writer->write_frame(*sound, {1, second})) << container << " " << time;
    }
    EXPECT_TRUE(writer->end_current_segment(true)) << container;
  }
}

TEST_F(Writer, OnlyAContinuousRecordingEndsWhenTheClockIsSetForward) {
  wait_for_startup = [](auto...) -> gboolean { return true; };
  ready_for_shutdown = [](auto...) -> gboolean { return true; };
  set_recording_stop_time = [](auto...) -> gboolean { return true; };
  set_stop_callback = [](auto...) {};
  remove_stop_callback = [](auto...) {};
  MemoryControl memory({}, 1 << 30, {});
  parameters.recording_id = "";
  parameters.mem_ctrl = &memory;
  parameters.output = this;
  parameters.audio_settings = audio.get();
  parameters.stream_count = 1;
  const struct {
    bool ends_by_itself = false, waits_for_start = false;
    std::int64_t trigger_time = -1;
    std::uint32_t post_duration = 0;
    const char* upload = nullptr;
    int set_to = 9002, last = 1003;
  } cases[] = {{.last = 1002},         {.ends_by_itself = true}, {.waits_for_start = true, .last = 9003},
               {.trigger_time = 1000}, {.post_duration = 2000},  {.upload = "clip"},
               {.set_to = 902}};
  for (const auto& [ends_by_itself, waits_for_start, trigger_time, post_duration, upload, set_to, last] : cases) {
    PacketBuffer buffer(0, 1 << 30, 1, waits_for_start, nullptr);
    for (const auto& [time, clock] : {std::pair(0, 1000), {1, 1005}, {2, set_to}}) {
      buffer.push(packet_of({.time = time * second, .wall_clock = clock * second}), 0);
    }
    buffer.push(nullptr, 0);
    if (waits_for_start) buffer.starting_recording();
    parameters.packet_buffer = &buffer;
    parameters.trigger_time_us = trigger_time;
    parameters.post_duration_ms = post_duration;
    parameters.upload_options = upload;
    parameters.stop_requested = ends_by_itself;
    parameters.stop_mode = STOP_MODE_POST_DURATION;
    parameters.stop_delay_us = 10 * second;
    RecordingControl().run(parameters);
    EXPECT_EQ(ends.back(), last * second);
  }

  // A network device's clock may be another, and be known only after a while.
  SegmentWriter dated_by_ours(1, {}, audio.get(), *this, nullptr, parameters);
  ASSERT_TRUE(dated_by_ours.create_recording_entry(*packet_of({}), 0));
  EXPECT_FALSE(dated_by_ours.is_misdated(*packet_of({.time = second, .wall_clock = 1001 * second})));
}

TEST_F(Writer, APipeOrSocketGetsWhatAFileGets) {
  parameters.container_format = "cmaf";
  constexpr int units = 10'000;  // more than fits into either
  begin();
  write_segment(0, true, units);
  const std::string written = base::read_text(folder / "segment.mp4");

  // Signals don't shorten the time that a reader has after a stop.
  parameters.stop_requested = 1;
  parameters.stop_mode = STOP_MODE_NOW;
  std::signal(SIGUSR1, [](int) {});
  for (const bool is_pipe : {true, false}) {
    int ends[2];
    ASSERT_EQ(is_pipe ? pipe(ends) : socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    const base::FileDescriptor reading(ends[0]);
    descriptor = base::FileDescriptor(ends[1]);
    fcntl(descriptor.get(), F_SETFL, O_NONBLOCK);
    auto received = std::async(std::launch::async, [&, writing = pthread_self()] {
      for (int signals = 0; signals < 50; ++signals) {
        pthread_kill(writing, SIGUSR1);
        std::this_thread::sleep_for(1ms);
      }
      std::string content;
      char piece[1000];
      for (ssize_t size; (size = read(reading.get(), piece, sizeof piece)) > 0;) content.append(piece, size);
      return content;
    });
    begin();
    write_segment(0, true, units);
    writer.reset();
    descriptor = {};
    EXPECT_TRUE(received.get() == written) << is_pipe;
  }
}

// FFmpeg's reader passes over most of these offsets; other players follow them.
TEST_F(Writer, AnEncryptedFragmentIsWhereItsIndexesSay) {
  parameters.container_format = "cmaf";
  parameters.content_encryption_type = ENCRYPTION_TYPE_FIXED;
  parameters.fixed_key_hex = "000102030405060708090a0b0c0d0e0f";
  parameters.fixed_key_id = "00112233-4455-6677-8899-aabbccddeeff";
  begin();
  std::set<std::uint64_t> vectors;
  for (int units : {1, 50}) {
    write_segment(ends.size(), false, units);
    const std::string text = base::read_text(folder / "segment.mp4");
    EXPECT_FALSE(text.contains("aaaaaaaa"));
    Bytes file(text.begin(), text.end());
    const Box moof = box_in(file, "moof"), mdat = box_in(file, "mdat");
    for (const Box& sidx : boxes_in(file)) {
      if (sidx.type != "sidx") continue;
      EXPECT_EQ(sidx.body.get(32), moof.whole.size() + mdat.whole.size());
    }
    EXPECT_EQ(box_in(box_in(file, "mfra").body.from(0), "tfra").body.get<std::uint64_t>(24),
              moof.whole.data() - file.data());
    for (const Box& traf : boxes_in(moof.body.from(0))) {
      if (traf.type != "traf") continue;
      const auto entries = box_in(traf.body.from(0), "senc").body.from(8);
      EXPECT_EQ(moof.whole.data() + box_in(traf.body.from(0), "saio").body.get(8), entries.data());
      const Fields saiz = box_in(traf.body.from(0), "saiz").body;
      EXPECT_EQ(saiz.get<std::uint8_t>(saiz.get<std::uint8_t>(4) ? 4 : 9), entries.size());
      vectors.insert(Fields(entries).get<std::uint64_t>(0));
    }
  }
  EXPECT_EQ(vectors.size(), 4);
}

TEST(EncryptionData, ARotatingKeyServesItsTime) {
  const base::Owned<EVP_PKEY, EVP_PKEY_free> holder(EVP_RSA_gen(1024));
  const base::Owned<BIO, BIO_free> pem(BIO_new(BIO_s_mem()));
  PEM_write_bio_PUBKEY(pem.get(), holder.get());
  char text[1000] = {}, id[] = "00112233-4455-6677-8899-aabbccddeeff";
  BIO_read(pem.get(), text, sizeof text - 1);
  char *keys[] = {text, nullptr}, *ids[] = {id, nullptr};
  const takebox_av_parameters parameters{.content_encryption_type = ENCRYPTION_TYPE_ROTATING,
                                         .encryption_public_keys = keys,
                                         .encryption_public_key_ids = ids,
                                         .rotating_key_duration_s = 3600};
  const auto data = EncryptionData::create(parameters);
  const auto key_at = [&](auto time) {
    EXPECT_TRUE(data->update(EncryptionData::Time(time)));
    return data->key();
  };
  const Key first = key_at(0s);
  EXPECT_EQ(key_at(3599s), first);
  EXPECT_NE(key_at(3600s), first);

  text[0] = '\0';  // the holder drops out, and no key is used that nobody has
  EXPECT_FALSE(data->update(EncryptionData::Time(2h)));
  EXPECT_FALSE(data->segment_encryptor());
}

}  // namespace
}  // namespace recorder
