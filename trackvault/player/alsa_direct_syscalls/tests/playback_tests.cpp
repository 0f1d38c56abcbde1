// The output's kernel calls against the sound card for machines without one, which is linked in.
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

#include "audio_common/tests/support.h"
#include "trackvault/player/alsa_direct_syscalls/async_pcm.h"

namespace trackvault::player::alsa_direct_syscalls {
namespace {

namespace asio = audio_common::asio;
using audio_common::Task;

// One for all tests: the blocking pool's threads may touch it after a test's end.
asio::io_context& loop() {
  static asio::io_context loop(1);
  return loop;
}

class SoundCard : public testing::Test {
 protected:
  SoundCard() { ::setenv("SOUND_CARD_DIR", folder_.path().c_str(), 1); }

  std::vector<std::int16_t> played(int subdevice) const {
    const std::string wav = audio_common::read_text(folder_ / fmt::format("subdevice-{}.wav", subdevice));
    std::vector<std::int16_t> samples((wav.size() - 44) / 2);
    std::memcpy(samples.data(), wav.data() + 44, 2 * samples.size());
    return samples;
  }

  const audio_common::TemporaryDirectory folder_;
  asio::io_context& loop_ = loop();
};

Task<> play(PcmConfig config, const std::vector<std::int16_t>& samples, int channels) {
  auto pcm = co_await open_playback_pcm(config);
  if (!pcm) {
    ADD_FAILURE() << pcm.error().message();
    co_return;
  }
  const std::size_t frames = samples.size() / static_cast<std::size_t>(channels);
  const auto written = co_await (*pcm)->write(samples.data(), frames, channels);
  EXPECT_TRUE(written);
  co_await (*pcm)->drain(audio_common::system_clock());
}

std::vector<std::int16_t> ramp(std::size_t count) {
  std::vector<std::int16_t> samples(count);
  for (std::size_t i = 0; i < count; ++i) samples[i] = static_cast<std::int16_t>(i);
  return samples;
}

TEST_F(SoundCard, PlaysEveryFrameHoweverFewOrMany) {
  PcmConfig config;
  config.subdevice = 3;
  const auto few = ramp(2 * 5000);  // never fills the device's buffer
  audio_common::run(loop_, play(config, few, 2));
  EXPECT_EQ(played(3), few);

  config.subdevice = 4;
  config.channel_layout = ChannelLayout::Mono;
  const auto many = ramp(60'000);  // more than the buffer holds: has to wait for room
  const std::clock_t before = std::clock();
  audio_common::run(loop_, play(config, many, 1));
  EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC / 10);  // of processor time: waiting takes none
  EXPECT_EQ(played(4), many);
}

TEST_F(SoundCard, IsBusyWhileInUse) {
  PcmConfig config;
  config.subdevice = 5;
  const auto first = PcmStream::open(config);
  ASSERT_TRUE(first);
  const auto second = PcmStream::open(config);
  ASSERT_FALSE(second);
  EXPECT_EQ(second.error().code, std::errc::device_or_resource_busy);
}

}  // namespace
}  // namespace trackvault::player::alsa_direct_syscalls
