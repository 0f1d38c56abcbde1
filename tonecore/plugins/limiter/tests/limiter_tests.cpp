#include <cmath>
#include <gmock/gmock.h>
#include <lv2/atom/atom.h>
#include <lv2/buf-size/buf-size.h>
#include <lv2/options/options.h>
#include <plugin_instance.h>
#include <random>
#include <ranges>

#include "base/tests/allocation_counter.h"

namespace {

using Samples = std::vector<float>;

struct Host {
  // Without a type it offers no options.
  explicit Host(const char* length_type = nullptr, const void* length = nullptr) {
    const char* uris[]{nullptr, LV2_BUF_SIZE__maxBlockLength, length_type};
    LV2_URID_Map map{nullptr, [](void*, const char*) -> LV2_URID { return 1; }};
    LV2_URID_Unmap unmap{uris, [](void* all, LV2_URID id) { return static_cast<const char**>(all)[id]; }};
    LV2_Options_Option options[2]{{.key = 1, .type = 2, .value = length}};
    const LV2_Feature offered[]{{LV2_URID__map, &map}, {LV2_URID__unmap, &unmap}, {LV2_OPTIONS__options, options}};
    const LV2_Feature* features[]{&offered[0], &offered[1], length_type ? &offered[2] : nullptr, nullptr};
    instance = plugin.instantiate(&plugin, 48000, "", features);
    for (int port = 4; float* control : {&threshold, &lookahead, &attack, &release}) {
      plugin.connect_port(instance, port++, control);
    }
    plugin.activate(instance);
  }
  ~Host() { plugin.cleanup(instance); }

  // In place, with the signal as its own side chain.
  void run(float* samples, std::size_t frames) {
    for (const int port : {0, 1, 2}) plugin.connect_port(instance, port, samples);
    plugin.connect_port(instance, 3, gain.data());
    plugin.run(instance, frames);
  }
  Samples run(Samples samples, std::size_t block) {
    for (std::size_t at = 0; at < samples.size(); at += block) run(&samples[at], std::min(block, samples.size() - at));
    return samples;
  }

  const LV2_Descriptor& plugin = *lv2_descriptor(0);
  LV2_Handle instance;
  float threshold = -12, lookahead = 5, attack = 5, release = 20;
  Samples gain = Samples(2048);
};

// Noise whose loudness leaps every few milliseconds.
Samples bursts(std::size_t frames, float loudest) {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> any(-1, 1);
  Samples samples(frames);
  for (float level = 1; float& sample : samples) {
    if (random() % 300 == 0) level = std::pow(any(random), 4.0F);
    sample = any(random) * level * loudest;
  }
  return samples;
}

float peak(const Samples& samples) {
  return std::abs(std::ranges::max(samples, {}, [](float s) { return std::abs(s); }));
}

TEST(Limiter, LetsNoPeakThroughWhateverTheTimesAndBlocks) {
  const Samples loud = bursts(24000, 30);
  for (const auto& [lookahead, attack, release] :
       {std::array{5.F, 5.F, 50.F}, {0, 0, 0}, {100, 0, 1}, {1000, 0, 1}, {0.3F, 90, 0}}) {
    Samples first;
    for (const std::size_t block : {1, 256, 2048}) {
      Host host;
      std::tie(host.lookahead, host.attack, host.release) = std::tie(lookahead, attack, release);
      const Samples limited = host.run(loud, block);
      EXPECT_NEAR(peak(limited), std::pow(10, -12 / 20.0), 1e-6) << lookahead;
      if (first.empty()) first = limited;
      EXPECT_TRUE(limited == first) << lookahead << " in blocks of " << block;
    }
  }
}

TEST(Limiter, NoRowOfClicksAndDamagedSamplesLeavesTheBounds) {
  std::mt19937 random(1);
  const auto any = [&](auto... choices) { return std::array{choices...}[random() % sizeof...(choices)]; };
  const auto within = [](float least, float most) {
    return [=](float value) { return value >= least && value <= most; };  // not for a NaN
  };
  for (int row = 0; row < 100; ++row) {
    Host host;
    host.threshold = any(-12.F, -40.F, -80.F);
    host.lookahead = any(0.F, 1.F, 5.F);
    host.attack = host.release = any(0.F, 2.F);
    Samples clicks(host.gain.size());
    for (std::size_t at = 0; at < clicks.size(); at += any(1U, 30U, 170U, 240U)) {
      clicks[at] = any(1.F, -1.F, 0.1F, 1e20F, 3e38F, INFINITY, NAN);
    }
    const float limit = std::pow(10.F, host.threshold / 20) * 1.000001F;
    EXPECT_TRUE(std::ranges::all_of(host.run(clicks, clicks.size()), within(-limit, limit))) << row;
    EXPECT_TRUE(std::ranges::all_of(host.gain, within(0, 1))) << row;
  }
}

TEST(Limiter, TheGainComesDownBeforeThePeakWithoutAStep) {
  Host host;
  Samples click(1000, 0.1F);
  click[300] = 2.5F;
  host.run(click, click.size());
  EXPECT_EQ(host.gain[299], 1);
  EXPECT_NEAR(host.gain[540], 0.1005, 1e-4);
  for (int frame = 300; frame <= 540; ++frame) EXPECT_LT(host.gain[frame - 1] - host.gain[frame], 0.012) << frame;
}

TEST(Limiter, AQuietSignalIsOnlyDelayedAlsoLongAfterALoudOne) {
  Host host;
  const Samples quiet = bursts(48000, 0.25);
  Samples delayed(240);
  delayed.insert(delayed.end(), quiet.begin(), quiet.end() - 240);
  EXPECT_TRUE(host.run(quiet, 100) == delayed);
  host.run(bursts(1000, 30), 100);
  EXPECT_TRUE(std::ranges::equal(host.run(quiet, 100) | std::views::drop(24000), delayed | std::views::drop(24000)));
}

TEST(Limiter, MovingControlsAllocateNothing) {
  const std::size_t at_first = base::allocations();
  Host host;
  Samples loud = bursts(256, 30);
  const std::size_t before = base::allocations();
  ASSERT_GT(before, at_first);
  for (int step = 0; step <= 100; ++step) {
    host.lookahead = host.attack = host.release = static_cast<float>(step);
    host.threshold = -host.lookahead / 2;
    host.run(loud.data(), loud.size());
  }
  EXPECT_EQ(base::allocations(), before);
}

TEST(Limiter, ControlsThatAreRefusedLeaveTheOldOnes) {
  const Samples loud = bursts(2048, 30);
  const std::pair<float Host::*, float> cases[]{
      {&Host::attack, -1}, {&Host::lookahead, NAN}, {&Host::release, INFINITY}, {&Host::threshold, NAN}};
  for (const auto& [control, value] : cases) {
    Host steady, disturbed;
    steady.run(loud, 256);
    disturbed.run(loud, 256);
    disturbed.threshold = -3;
    disturbed.*control = value;
    EXPECT_TRUE(disturbed.run(loud, 256) == steady.run(loud, 256)) << value;
  }
}

TEST(Limiter, TakesTheLargestBlockFromItsHostAndRefusesALargerOne) {
  const std::int32_t whole = 512, negative = -1;
  const std::int64_t wide = 64;
  const float fraction = 1024.4F;
  const std::tuple<const char*, const void*, std::size_t> cases[]{
      {LV2_ATOM__Int, &whole, 512},    {LV2_ATOM__Long, &wide, 64},       {LV2_ATOM__Float, &fraction, 1024},
      {LV2_ATOM__Bool, &whole, 48000}, {LV2_ATOM__Int, &negative, 48000}, {nullptr, nullptr, 48000}};
  for (const auto& [type, value, expected] : cases) {
    EXPECT_EQ(static_cast<plugin_instance*>(Host(type, value).instance)->max_block_length, expected);
  }
  const Samples loud = bursts(513, 30);
  EXPECT_TRUE(Host(LV2_ATOM__Int, &whole).run(loud, 513) == loud);
}

}  // namespace
