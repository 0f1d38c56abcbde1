// A careless host. These tests have their teeth under the sanitizers, ThreadSanitizer too.
#include <cmath>
#include <filesystem>
#include <random>
#include <syslog.h>
#include <thread>

#include "analytics/spa/pods.h"
#include "platform/analytics_host/tests/support.h"

namespace platform::analytics_host {
namespace {

using analytics::spa::Value;
using namespace std::string_view_literals;

struct Chance {
  std::minstd_rand engine;

  unsigned below(std::size_t limit) { return engine() % limit; }
  bool one_in(unsigned times) { return below(times) == 0; }
  template <class T>
  T any(std::initializer_list<T> choices) {
    return choices.begin()[below(choices.size())];
  }
  std::string damaged(std::string text) {
    if (one_in(4)) text[below(text.size())] = any({'"', '\\', '[', ']', '{', '}', '#', '\xf0', '9'});
    if (one_in(8)) text.resize(below(text.size()));
    return text;
  }
};

void process_anything(Instance& plugin, Chance& chance) {
  if (chance.one_in(50)) return plugin.process(nullptr);
  std::vector<float> samples(chance.any({0, 3, 512, 1024, 1024, 20000}), 0.1f);
  if (!samples.empty())
    samples[chance.below(samples.size())] = chance.one_in(30) ? chance.any({NAN, INFINITY, 3e38f}) : -1;
  const uint32_t size = samples.size() * sizeof(float);
  spa_chunk chunk{0, size, sizeof(float)};
  if (chance.one_in(5))
    chunk = {chance.any({0u, 0u, 7u, UINT32_MAX}), chance.any({size, size + 9, 5u, UINT32_MAX}),
             chance.any({4, 8, 0, -4})};
  std::vector<spa_data> blocks(chance.any({0, 1, 1, 1, 2}), {SPA_DATA_MemPtr, 0, -1, 0, size, samples.data(), &chunk});
  if (!blocks.empty() && chance.one_in(20)) blocks[0].data = nullptr;
  if (!blocks.empty() && chance.one_in(20)) blocks[0].chunk = nullptr;
  spa_buffer buffer{.n_datas = static_cast<uint32_t>(blocks.size()), .datas = blocks.data()};
  plugin.process(&buffer);
}

void set_anything(Instance& plugin, Chance& chance) {
  alignas(8) uint32_t words[256];
  spa_pod_builder builder{words, sizeof words};
  spa_pod_frame frame;
  spa_pod_builder_push_struct(&builder, &frame);
  for (unsigned pairs = chance.below(4); pairs > 0; --pairs)
    analytics::spa::append_pair(
        builder,
        {chance.any({"Channel", "AlarmLevel", "Frequency", "Time", "ThresholdUpper", "ThresholdLower", "ShortTerm",
                     "LongTerm", "Threshold", "WeightingIndex", "Responsiveness", "IgnoreSound", "SpeakerActive",
                     "EnableSceneData", "IndicateInternalSpeakerActive", "EnableTone500", "NumberOfCoughs"}),
         chance.any<Value>(
             {0, 1, INT32_MIN, int64_t{5}, 0.0f, 20.0f, NAN, true, false, "C"sv, "Z"sv, "peak"sv, "demo"sv, ""sv})});
  spa_pod_builder_pop(&builder, &frame);
  std::vector<uint32_t> exact(words, words + builder.state.offset / 4);  // so that a read beyond it is seen
  if (chance.one_in(3))
    exact[1 + chance.below(exact.size() - 1)] = chance.any({0u, 1u, 8u, 4000u, UINT32_MAX, UINT32_MAX - 7});
  plugin.methods().set_params(plugin.object(), chance.one_in(50) ? nullptr : reinterpret_cast<spa_pod*>(exact.data()));
}

void control_anyhow(Instance& plugin, Chance& chance) {
  const spa_soundsense_methods& methods = plugin.methods();
  std::vector<uint64_t> room(chance.any({1, 8, 256}));
  spa_pod_builder builder{room.data(), static_cast<uint32_t>(room.size() * 8)};
  spa_pod_builder* const maybe = chance.one_in(5) ? nullptr : &builder;
  spa_pod* built = nullptr;
  const int index = chance.below(9) - 1;
  switch (chance.below(40)) {
    case 0:
    case 1: {
      spa_soundsense_audio_info format = mono_format(48000, chance.any({"AudioDevice0Input0", "AudioDevice1Input0.1"}));
      if (chance.one_in(3))
        format.raw = {chance.any({SPA_AUDIO_FORMAT_F32, SPA_AUDIO_FORMAT_F32P, SPA_AUDIO_FORMAT_UNKNOWN}), 0,
                      chance.any({48000u, 0u}), chance.any({0u, 2u, 65u, UINT32_MAX})};
      if (chance.one_in(10)) std::ranges::fill(format.input_name, 'x');
      plugin.start(format, {{"internal", chance.damaged(correction("[1 0.5]")["internal"])}});
      break;
    }
    case 2:
      if (methods.deactivate) methods.deactivate(plugin.object());
      if (methods.destroy) methods.destroy(plugin.object());
      break;
    case 3:
      if (methods.activate) methods.activate(plugin.object());
      break;
    default:
      methods.enum_props(plugin.object(), index, &built, maybe);
      methods.enum_events(plugin.object(), index, &built, maybe);
      methods.get_params(plugin.object(), maybe);
      set_anything(plugin, chance);
  }
}

TEST(Abuse, AnyCallMayComeBesideProcess) {
  const int mask = setlogmask(LOG_MASK(LOG_EMERG));  // spares the machine's log
  for (const char* kind : {"level", "spl", "aad", "classification"}) {
    const auto plugin = Instance::load(kind, all_tones);
    std::atomic<int> buffers = 0;
    const std::jthread audio([&](const std::stop_token& token) {
      for (Chance chance; !token.stop_requested(); ++buffers) process_anything(*plugin, chance);
    });
    Chance chance{std::minstd_rand(2)};
    for (int calls = 0; calls < 3000 || buffers < 1000; ++calls) control_anyhow(*plugin, chance);
    EXPECT_EQ(plugin->start(mono_format(48000), correction()), 0);
    EXPECT_EQ(spa_handle_clear(&plugin->handle()), 0);  // its memory stays until the audio thread has ended
  }
  for (Chance chance; !chance.one_in(100);)
    Instance::load("classification", {{"classes", chance.damaged(R"(["Tone500", "Tone\u0031000"])")}});
  setlogmask(mask);
}

TEST(Abuse, AHundredLoadsLeaveNoThreadOrDescriptor) {
  const auto count = [](const char* folder) { return std::distance(std::filesystem::directory_iterator(folder), {}); };
  // A thread that was joined is listed a moment longer.
  const auto threads_fall_to = [&](long wanted) {
    for (int tries = 0; tries < 12000 && count("/proc/self/task") > wanted; ++tries)
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    return count("/proc/self/task") <= wanted;
  };
  // Whatever the libraries open once; on a machine with a system log, its socket too.
  openlog(nullptr, LOG_NDELAY, LOG_USER);
  started("classification");
  const long threads = count("/proc/self/task"), descriptors = count("/proc/self/fd");
  for (int round = 0; round < 100; ++round) {
    const std::unique_ptr<Instance> plugins[] = {started("level"), started("spl"), started("aad"),
                                                 started("classification")};
    ASSERT_GE(count("/proc/self/task"), 3);  // with the metrics' and the detector's
    for (const auto& plugin : plugins) Sound{.buffer_frames = 4096}.play(*plugin, 0.2, 1000, 0.1);
  }
  EXPECT_TRUE(threads_fall_to(threads));
  EXPECT_EQ(count("/proc/self/fd"), descriptors);
}

}  // namespace
}  // namespace platform::analytics_host
