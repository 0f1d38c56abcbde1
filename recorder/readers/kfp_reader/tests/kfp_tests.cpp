#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>

#include "base/files.h"
#include "base/tests/support.h"
#include "recorder/readers/kfp_reader/kfp_stream.h"
#include "recorder/readers/kfp_reader/time_line.h"

namespace recorder::kfp {
namespace {

using namespace std::string_literals;

TEST(Caps, BecomeSettings) {
  EXPECT_EQ(settings_of("audio/x-raw, format=(string)S24BE, rate=(int)48000, channels=(int)2", "a=b").value(),
            (Settings{{"mediatype", "audio"},
                      {"mimetype", "audio/x-raw"},
                      {"codec", "pcm_s24be"},
                      {"samplerate", "48000"},
                      {"nbrofchannels", "2"},
                      {"extradatasize", "0"},
                      {"audiochannel", "1"}}));
  EXPECT_EQ(settings_of("audio/x-opus, bitrate=(int)8000, streamheader=(buffer)< 4f00Ff1, 4f70 >", "audiochannel=2&a=b")
                .value(),
            (Settings{{"mediatype", "audio"},
                      {"mimetype", "audio/x-opus"},
                      {"codec", "opus"},
                      {"bitrate", "8000"},
                      {"extradata", "O\0\xff"s},
                      {"extradatasize", "3"},
                      {"audiochannel", "2"}}));
}

// What the opening says to a daemon that sends these bytes and closes.
std::string refusal_of(const std::string& answer) {
  const base::TemporaryDirectory folder;
  const base::FileDescriptor listener(socket(AF_UNIX, SOCK_STREAM, 0));
  sockaddr_un address{.sun_family = AF_UNIX};
  (folder / "socket").copy(address.sun_path, sizeof address.sun_path - 1);
  EXPECT_EQ(bind(listener.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  listen(listener.get(), 1);
  const std::jthread daemon([&] {
    const base::FileDescriptor client(accept(listener.get(), nullptr, nullptr));
    char request[100] = {};
    EXPECT_GT(read(client.get(), request, sizeof request - 1), 0);
    EXPECT_STREQ(request, "OPEN audio audio=1&a=b 2 /dizo-media/media.amp/trackID=2\n");
    EXPECT_TRUE(base::write_all(client.get(), answer));
  });
  const auto stream = Stream::open(address.sun_path, "a=b", [] { return false; });
  return stream ? "" : stream.error();
}

TEST(Stream, RefusesWhatItCannotUse) {
  const std::string ok = "OK" + std::string(14, '\0');
  const auto caps = [&](const std::string& text) { return ok + char(text.size()) + "\0\0\0"s + text; };
  const std::pair<std::string, const char*> cases[] = {
      {caps("audio/mpeg\0, rate=junk"s), ""},
      {"OK", "Failed to receive OPEN response: Connection closed"},
      {"OKAY, but no NUL", "Failed to open KFP stream: 'OKAY, but no NUL'"},
      {caps(""), "Invalid caps length 0."},
      {ok + "\1\0\1\0"s, "Invalid caps length 65537."},
      {ok + "\5\0\0\0ab"s, "Failed to receive audio caps (5 bytes)."},
      {caps("\0"s), "Invalid caps ''."},
      {caps("audio/x-alaw"), "Unsupported media type (audio/x-alaw) for recordings."},
      {caps("audio/mpeg, rate=(int)8000x"), "Illegal integer value '8000x'."},
      {caps("audio/mpeg,channels=2"), "Failed to get integer value from 'channels=2'."},
      {caps("audio/mpeg,codec_data=1188"), "Failed to get codec data from 'codec_data=1188'"},
      {caps("audio/mpeg,codec_data=(buffer)1g"), "Invalid hex value in '1g'"},
  };
  for (const auto& [answer, refusal] : cases) EXPECT_EQ(refusal_of(answer), refusal);
}

TEST(TimeLine, AWrongTimeIsMendedAndAHoleStays) {
  constexpr std::int64_t none = std::numeric_limits<std::uint64_t>::max() / 1000, hour = 3'600'000'000;
  const std::pair<std::vector<std::int64_t>, std::vector<std::int64_t>> cases[] = {
      {{100, 120, 140, 160, 180}, {100, 120, 140, 160}},
      {{100, 120, 120, 135, 180}, {100, 120, 120, 135}},  // the pre-buffer and the segments cope
      {{100, 120, none, 160, 180, 200}, {100, 120, 140, 160, 180}},
      {{100, 120, none, none, 180, 200}, {100, 120, 140, 160, 180}},
      {{hour, hour + 20, 0, 0, hour + 80, hour + 100}, {hour, hour + 20, hour + 40, hour + 60, hour + 80}},
      {{none, 120, 140, 160}, {120, 140}},
      {{100, 120, hour, hour + 20, hour + 40}, {100, 120, hour, hour + 20}},
  };
  for (const auto& [times, placed] : cases) {
    TimeLine line;
    std::vector<std::int64_t> found;
    for (std::size_t i = 0; i + 1 < times.size(); ++i) {
      const Packet packet(av_packet_alloc());
      packet->pts = packet->dts = packet->pos = times[i];
      packet->duration = times[i + 1] - times[i];
      if (!line.place(*packet)) continue;
      EXPECT_EQ(packet->pos, packet->dts);
      EXPECT_LE(std::abs(packet->duration), 60);
      found.push_back(packet->pts);
    }
    EXPECT_EQ(found, placed) << "case " << &times - &cases[0].first;
  }
}

}  // namespace
}  // namespace recorder::kfp
