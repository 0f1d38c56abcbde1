// The detector as a whole is tested through the analytics host.
#include <bit>
#include <functional>
#include <gtest/gtest.h>
#include <random>

#include "analytics/spa/aad/analysis.h"

namespace analytics::spa::aad {
namespace {

TEST(WaveformStats, OnlyLopsidedFlatSoundIsFlatTopped) {
  const std::pair<float (*)(int), bool> waves[] = {
      {[](int n) { return n % 240 < 180 ? 1.0f : -1.0f; }, true},
      {[](int n) { return n % 240 < 120 ? 1.0f : -1.0f; }, false},
      {[](int n) { return std::sin(n * 0.1f); }, false},
      {[](int) { return 0.0f; }, false},
  };
  for (const auto& [wave, flat] : waves) {
    WaveformStats stats;
    stats.init("DXIY");
    for (int block = 0; block < 600; ++block) {
      if (block == 179) {
        EXPECT_FALSE(stats.flat_top(0.02f));
      }
      float stereo[2 * block_frames]{};
      for (int i = 0; i < block_frames; ++i) stereo[2 * i] = wave(block * block_frames + i);
      stats.block(stereo, 2);
    }
    EXPECT_EQ(stats.flat_top(0.02f), flat);
    EXPECT_EQ(stats.flat_top(0.08f), flat);
  }
}

// Whether it detects a loud tone after a soft one, when something happens to one buffer five seconds before it, or to
// every buffer.
bool hears_despite(const std::function<void(std::span<float>)>& damage, bool always = false) {
  std::array<float, 960> samples;  // of two channels
  spa_chunk chunk{.size = sizeof samples, .stride = 2 * sizeof(float)};
  spa_data block{SPA_DATA_MemPtr, 0, -1, 0, sizeof samples, samples.data(), &chunk};
  const spa_buffer buffer{.n_datas = 1, .datas = &block};
  EventData events;
  Analysis analysis(events);
  analysis.start({{SPA_AUDIO_FORMAT_F32, 0, 48000, 2}});
  analysis.apply(aad_settings::defaults(), true);
  bool detected = false;
  for (int hundredth = 0; hundredth < 1100; ++hundredth) {
    const float amplitude = hundredth < 1000 ? 0.001f : 0.1f;
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = amplitude * std::sin(i / 2 * 0.1309f);
    if (always || hundredth == 500) damage(samples);
    analysis.analyse(buffer);
    detected |= hundredth > 1000 && events.detected;
  }
  return detected;
}

TEST(Analysis, HearsDespiteDamage) {
  // Wherever it stands: near a block's end it is still in the filters when the levels are taken.
  for (const float damaged : {1e20f, -3e38f, INFINITY, NAN}) {
    for (const int place : {0, 37, 959}) {
      EXPECT_TRUE(hears_despite([&](auto samples) { samples[place] = damaged; })) << damaged << " at " << place;
    }
  }
  std::mt19937 random;
  const auto any_word = [&] { return std::bit_cast<float>(std::uint32_t(random())); };
  EXPECT_TRUE(hears_despite([&](auto samples) { std::ranges::generate(samples, any_word); })) << "random words";
  const auto break_one_channel = [](std::span<float> samples) {
    for (std::size_t i = 1; i < samples.size(); i += 2) samples[i] = NAN;
    samples[100] = NAN;
  };
  EXPECT_TRUE(hears_despite(break_one_channel, true)) << "a bad channel, and a bad sample in the other one";
}

TEST(Settings, HalfPrecisionRoundsToNearestEven) {
  const std::pair<float, int> cases[] = {
      {0, 0},         {1, 0x3c00},       {0.1f, 0x2e66}, {14400, 0x7308},   {2049, 0x6800},
      {2051, 0x6802}, {2047.9f, 0x6800}, {0x1p-24f, 1},  {0x1p-14f, 0x400}, {-2, 0xc000},
      {1e6f, 0x7c00}};
  for (const auto& [value, bits] : cases) EXPECT_EQ(half_precision(value), bits) << value;
}

TEST(Analysis, TakesTheMetricTokenFromTheSourcesName) {
  const std::pair<const char*, const char*> cases[] = {
      {"AudioDevice0Input1", "D0I1"}, {"AudioDevice1Input0.12", "D1I01"}, {"AudioDevice0Input1.", "D0I1"},
      {"AudioDevice0Input", "DXIY"},  {"Input1AudioDevice0", "DXIY"},     {"Input1", "DXIY"}};
  for (const auto& [name, token] : cases) EXPECT_EQ(metric_token(name), token) << name;
}

}  // namespace
}  // namespace analytics::spa::aad
