// What a second of mono sound at 48 kHz costs each analytics plug-in, in buffers of 1024 frames, beside libebur128
// (loudness, range and sample peak, read twice a second). The sound is noise that swells and fades, or digital silence
// after it, where filters may slow down.
#include <benchmark/benchmark.h>
#include <cmath>
#include <ebur128.h>
#include <random>

#include "platform/analytics_host/instance.h"

namespace {

using namespace platform::analytics_host;

constexpr std::size_t rate = 48000, buffer_frames = 1024;

// One iteration is one second; a minute and a half come first, which fills every history.
void hear(benchmark::State& state, auto process) {
  std::vector<float> sound(8 * rate);
  std::minstd_rand random;
  for (std::size_t i = 0; i < sound.size(); ++i)
    sound[i] = std::normal_distribution<float>(0, 0.05f + 0.04f * std::sin(i * 1e-4f))(random);
  std::size_t heard = 0, due = 0;
  const auto second = [&] {
    for (due += rate; heard < due; heard += buffer_frames)
      process(std::span(sound).subspan(heard % sound.size(), buffer_frames));
  };
  second();
  if (state.range(0)) std::ranges::fill(sound, 0);
  for (int i = 0; i < 90; ++i) second();
  for (auto _ : state) second();
}

void peer(benchmark::State& state) {
  ebur128_state* meter =
      ebur128_init(1, rate, EBUR128_MODE_I | EBUR128_MODE_LRA | EBUR128_MODE_SAMPLE_PEAK | EBUR128_MODE_HISTOGRAM);
  hear(state, [&, unread = std::size_t{0}](std::span<const float> samples) mutable {
    ebur128_add_frames_float(meter, samples.data(), samples.size());
    if ((unread += samples.size()) < rate / 2) return;
    unread -= rate / 2;
    double value;
    ebur128_loudness_global(meter, &value);
    ebur128_loudness_range(meter, &value);
    ebur128_sample_peak(meter, 0, &value);
  });
  ebur128_destroy(&meter);
}

void plugin(benchmark::State& state, const char* kind) {
  std::string taps;
  for (int i = 0; i < 256; ++i) taps += std::to_string(1.0 / (i + 1)) + ' ';
  const std::string sections = "[{a=-0.9 b=-0.5 c=0.1 d=0.4 e=0.8} {a=0.5 b=0.4 c=0.3 d=0.2 e=0.1}]";
  const Items config{{"internal", "{ filter.correction.fs48000.fir = [" + taps +
                                      "] filter.correction.fs48000.iir.am = " + sections +
                                      " filter.correction.fs48000.iir.bm = " + sections + " }"}};
  const auto instance = Instance::load(kind);
  if (!instance || instance->start(mono_format(rate), config) != 0) return state.SkipWithError("It does not start.");
  hear(state, [&](std::span<const float> samples) { instance->process(samples); });
}

void both_sounds(benchmark::internal::Benchmark* measure) {
  measure->ArgName("silence")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
}

BENCHMARK(peer)->Apply(both_sounds);
BENCHMARK_CAPTURE(plugin, level, "level")->Apply(both_sounds);
BENCHMARK_CAPTURE(plugin, aad, "aad")->Apply(both_sounds);
BENCHMARK_CAPTURE(plugin, spl, "spl")->Apply(both_sounds);

}  // namespace

int main(int argc, char** argv) {
  const PipeWire library;
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
