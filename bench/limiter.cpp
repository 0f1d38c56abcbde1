// The limiter while it limits, beside the mono peak limiter of x42-plugins where that is installed. Both are loaded as
// a host loads them, and each iteration is one second of audio at 48 kHz in blocks of 256 frames.
#include <benchmark/benchmark.h>
#include <cmath>
#include <dlfcn.h>
#include <lv2/atom/atom.h>
#include <lv2/core/lv2.h>
#include <lv2/urid/urid.h>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "base/owned.h"

namespace {

constexpr std::size_t rate = 48000, block = 256;

struct Plugin {
  const char *file, *uri;
  std::vector<int> inputs, outputs;
  std::map<int, float> controls;
  std::vector<int> event_ports;
};

LV2_URID map_uri(void*, const char* uri) {
  static std::map<std::string, LV2_URID> known;
  return known.try_emplace(uri, known.size() + 1).first->second;
}

// Noise whose loudness swells four times a second, to 12 dB above the threshold.
std::vector<float> programme() {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> noise(-1, 1);
  std::vector<float> samples(rate + block);
  for (std::size_t at = 0; at < samples.size(); ++at) {
    samples[at] = noise(random) * static_cast<float>(0.6 + 0.4 * std::sin(8 * M_PI * at / rate));
  }
  return samples;
}

void limit(benchmark::State& state, Plugin plugin) {
  const base::Owned<void, dlclose> library(dlopen(plugin.file, RTLD_NOW));
  if (!library) return state.SkipWithError(dlerror());
  const auto descriptor_at = reinterpret_cast<LV2_Descriptor_Function>(dlsym(library.get(), "lv2_descriptor"));
  const LV2_Descriptor* descriptor = nullptr;
  for (int index = 0; (descriptor = descriptor_at(index)) && descriptor->URI != std::string(plugin.uri);) ++index;
  if (!descriptor) return state.SkipWithError("no such plug-in");

  LV2_URID_Map map{nullptr, map_uri};
  const LV2_Feature feature{LV2_URID__map, &map}, *features[]{&feature, nullptr};
  LV2_Handle instance = descriptor->instantiate(descriptor, rate, "", features);
  std::vector<float> input = programme();
  std::vector outputs(plugin.outputs.size(), std::vector<float>(block));
  std::vector events(plugin.event_ports.size(), std::vector<LV2_Atom_Sequence>(4096));
  for (auto& [port, value] : plugin.controls) descriptor->connect_port(instance, port, &value);
  for (std::size_t n = 0; n < outputs.size(); ++n)
    descriptor->connect_port(instance, plugin.outputs[n], outputs[n].data());
  for (std::size_t n = 0; n < events.size(); ++n)
    descriptor->connect_port(instance, plugin.event_ports[n], events[n].data());
  if (descriptor->activate) descriptor->activate(instance);

  for (auto _ : state) {
    for (std::size_t at = 0; at < rate; at += block) {
      for (const int port : plugin.inputs) descriptor->connect_port(instance, port, &input[at]);
      // Nothing comes in, and there is room for what goes out.
      if (!events.empty()) events[0][0].atom.size = sizeof(LV2_Atom_Sequence_Body), events[1][0].atom.size = 32768;
      descriptor->run(instance, std::min(block, rate - at));
    }
  }
  state.counters["peak"] = *std::ranges::max_element(outputs[0]);
  descriptor->cleanup(instance);
}

BENCHMARK_CAPTURE(
    limit, ours,
    Plugin{LIMITER, "file://lv2-plugins-dyn/lv2-dyn-limiter", {0, 1}, {2, 3}, {{4, -12}, {5, 5}, {6, 5}, {7, 50}}})
    ->Unit(benchmark::kMillisecond);
// Its threshold ends at -10 dB, so it gets 2 dB of gain; it looks at samples, as ours does, not for true peaks.
BENCHMARK_CAPTURE(limit, x42,
                  Plugin{"/usr/lib/lv2/dpl.lv2/dpl.so",
                         "http://gareus.org/oss/lv2/dpl#mono",
                         {9},
                         {10},
                         {{2, 1}, {3, 2}, {4, -10}, {5, 0.05F}, {6, 0}, {7, 0}, {8, 0}},
                         {0, 1}})
    ->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
