#include <cmath>
#include <gtest/gtest.h>
#include <numbers>

#include "trackvault/player/audio_source_decoder/packet.h"
#include "trackvault/player/audio_source_decoder/resampler.h"

namespace trackvault::player::audio_source_decoder {
namespace {

using std::chrono::microseconds;

TEST(Samples, AreClampedScaledAndTruncated) {
  const std::pair<float, int> cases[] = {{1.5f, 32767}, {1.0f, 32767}, {-1.0f, -32768},   {-7.0f, -32768},
                                         {0.5f, 16384}, {NAN, 0},      {1.9f / 32768, 1}, {-1.9f / 32768, -1}};
  for (const auto& [value, sample] : cases) EXPECT_EQ(to_sample(value), sample) << value;
}

std::vector<StereoFrame> resample(int rate, const std::vector<float>& source, std::size_t block) {
  Resampler resampler(rate);
  std::vector<StereoFrame> out;
  for (std::size_t i = 0; i < source.size(); i += block) {
    const auto part = std::span(source).subspan(i, std::min(block, source.size() - i));
    resampler.process(part, part, out);
  }
  resampler.finish(out);
  return out;
}

TEST(Resampler, KeepsLengthAndToneWhateverTheBlocks) {
  for (const int rate : {8000, 11025, 44100, 48000, 96000, 192000}) {
    const double omega = 2 * std::numbers::pi / 16;  // below a fifteenth of the source's rate
    std::vector<float> tone(static_cast<std::size_t>(rate) / 2);
    for (std::size_t i = 0; i < tone.size(); ++i) tone[i] = static_cast<float>(0.9 * std::sin(omega * i));

    const auto out = resample(rate, tone, 1024);
    ASSERT_EQ(out.size(), tone.size() * 48000 / static_cast<std::size_t>(rate));
    EXPECT_EQ(resample(rate, tone, 7), out) << rate;
    double error = 0;
    for (std::size_t i = 10; i + 10 < out.size(); ++i) {
      const double expected = 0.9 * std::sin(omega * static_cast<double>(i) * rate / 48000);
      error += std::pow(out[i].left / 32768.0 - expected, 2);
    }
    EXPECT_LT(10 * std::log10(error / static_cast<double>(out.size()) / (0.81 / 2)), -60) << rate;
  }
  EXPECT_EQ(resample(44100, std::vector<float>(1000), 1024).size(), 1088u);
}

TEST(Resampler, LeavesOutWhatTheSoundCardCannotPlay) {
  std::vector<float> ultrasound(96000);
  for (std::size_t i = 0; i < ultrasound.size(); ++i) {
    ultrasound[i] = static_cast<float>(0.9 * std::sin(2 * std::numbers::pi * 40000 / 96000 * static_cast<double>(i)));
  }
  const auto out = resample(96000, ultrasound, 1024);
  const auto loudest = std::ranges::max(std::span(out).subspan(100, out.size() - 200), {}, &StereoFrame::left);
  EXPECT_LT(loudest.left, 33);  // -60 dB
}

TEST(PacketDuration, ComesFromTheContainerElseFromTheOpusPacket) {
  const auto opus = [](std::initializer_list<int> bytes) {
    std::vector<std::byte> packet;
    for (const int byte : bytes) packet.push_back(static_cast<std::byte>(byte));
    return packet_duration(true, {1, 48000}, 0, packet);
  };
  EXPECT_EQ(packet_duration(false, {1, 44100}, 1152, {}), microseconds(25344));
  EXPECT_EQ(packet_duration(false, {1, 44100}, 0, {}), microseconds(0));
  EXPECT_EQ(opus({0x83, 0x30}), microseconds(120'000));
  EXPECT_EQ(opus({0x01}), microseconds(20'000));
  EXPECT_EQ(opus({0x83}).error().text, "opus code 3 packet missing number of frames byte");
  EXPECT_EQ(opus({}).error().text, "opus 0 byte packet");
}

}  // namespace
}  // namespace trackvault::player::audio_source_decoder
