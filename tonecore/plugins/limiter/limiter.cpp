#include "limiter.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <syslog.h>
#include <vector>
#include <wavecraft.h>

#include "base/owned.h"

namespace {

using Delay = base::Owned<wc_delay, wc_delay_free>;
using Envelope = base::Owned<wc_envelope, wc_envelope_free>;

// Far below what a gain can show; left to fade, a reduction would end among the numbers that slow a processor down.
constexpr float no_reduction = 1e-12F;
// No sound is as loud. A sample that is, or is no number at all, is damaged, and no gain would be small enough.
constexpr float damaged = 1e30F;

bool create_or_update(Delay& delay, std::size_t length, float fill) {
  if (delay) return wc_delay_update(delay.get(), length, fill);
  delay.reset(wc_delay_new(length, fill));
  return delay != nullptr;
}

bool create_or_update(Envelope& envelope, const wc_envelope_params& params, bool reset) {
  if (envelope) return wc_envelope_update(envelope.get(), &params, reset);
  envelope.reset(wc_envelope_new(&params));
  return envelope != nullptr;
}

double lookahead_samples(const limiter_settings& settings) {
  return std::floor(settings.lookahead / 1000 * settings.sample_rate);
}

bool are_valid(const limiter_settings& settings) {
  const auto is_time = [](double time) { return std::isfinite(time) && time >= 0; };
  return settings.sample_rate > 0 && std::isfinite(settings.threshold) && is_time(settings.lookahead) &&
         is_time(settings.attack) && is_time(settings.release) && lookahead_samples(settings) <= UINT32_MAX;
}

bool fail(const char* reason) {
  syslog(LOG_ERR, "limiter_process: Failed to process %s", reason);
  return false;
}

}  // namespace

struct limiter {
  void smooth_gain(std::size_t count);

  Delay signal_delay, gain_delay;
  Envelope lookahead_envelope;  // keeps the smoother's aim until the peak has arrived
  Envelope release_envelope;
  float threshold = 1;
  float smoothing = 1;  // the share of the way to its aim that the reduction goes in a sample
  float residue = 0;    // the share that is left of it after the look-ahead
  float reduction = 0;  // 1 - gain
  std::vector<float> delayed_signal, gain, delayed_gain;  // each of the largest block's size
};

// Turns the gain that each sample will need into the gain for the sample that leaves the delay at that time.
void limiter::smooth_gain(std::size_t count) {
  const float overshoot = 1 / (1 - residue), relief = residue * overshoot, step = smoothing, kept = 1 - smoothing;
  wc_envelope* envelope = lookahead_envelope.get();
  float* gains = gain.data();
  const float* ceilings = delayed_gain.data();
  float now = reduction;
  for (std::size_t i = 0; i < count; ++i) {
    // The smoother covers only a part of its way in time, so it aims beyond what is needed.
    const float needed = 1 - gains[i];
    float aim = needed > now ? needed * overshoot - relief * now : needed;
    wc_envelope_process(envelope, &aim, &aim, 1);
    // Peaks that follow each other closely keep an aim beyond silence until it is reached.
    now = std::min(step * aim + kept * now, 1.0F);
    gains[i] = std::min(1 - now, ceilings[i]);
    now = std::max(now, 1 - ceilings[i]);
  }
  reduction = now > no_reduction ? now : 0;
}

limiter* limiter_new(const limiter_settings* settings) {
  std::unique_ptr<limiter> self(new (std::nothrow) limiter);
  return limiter_update(self.get(), settings, true) ? self.release() : nullptr;
}

bool limiter_update(limiter* self, const limiter_settings* settings, bool reset) try {
  if (!self || !settings || !are_valid(*settings)) return false;
  const double rate = settings->sample_rate, length = lookahead_samples(*settings);
  self->threshold = static_cast<float>(wc_util_db_to_linear(settings->threshold));
  self->smoothing = static_cast<float>(1 - std::exp(-3 / (length + 1)));
  self->residue = static_cast<float>(std::pow(1.0 - self->smoothing, length + 1));
  if (reset) self->reduction = 0;

  // All three have their memory before the first one changes its size.
  const auto buffers = {&self->delayed_signal, &self->gain, &self->delayed_gain};
  for (auto* buffer : buffers) buffer->reserve(settings->max_block_length);
  for (auto* buffer : buffers) buffer->resize(settings->max_block_length);

  return create_or_update(self->signal_delay, static_cast<std::size_t>(length), 0) &&
         create_or_update(self->gain_delay, static_cast<std::size_t>(length), 1) &&
         create_or_update(self->lookahead_envelope, {rate, 0, settings->lookahead, 0, 0, false, false}, reset) &&
         create_or_update(self->release_envelope, {rate, 0, settings->attack, settings->release, 1, true, true}, reset);
} catch (const std::exception&) {
  return false;
}

bool limiter_process(limiter* self, const float* input, const float* side_chain, float* output, float* gain,
                     size_t count) {
  if (!self || !input || !output) return fail("- invalid input arguments");
  if (count > self->gain.size()) return fail("- invalid cache size");
  if (count == 0) return true;
  float *delayed = self->delayed_signal.data(), *gains = self->gain.data(), *ceilings = self->delayed_gain.data();
  if (!wc_delay_process(self->signal_delay.get(), input, delayed, count)) return fail("playback delay");

  const float* levels = side_chain ? side_chain : input;
  std::transform(levels, levels + count, gains, [threshold = self->threshold](float level) {
    return threshold < std::abs(level) ? threshold / std::abs(level) : 1;
  });
  if (!wc_delay_process(self->gain_delay.get(), gains, ceilings, count)) return fail("delayed sidechain gain");
  if (!wc_envelope_process(self->release_envelope.get(), ceilings, ceilings, count)) {
    return fail("delayed sidechain envelope");
  }
  self->smooth_gain(count);

  std::transform(delayed, delayed + count, gains, output,
                 [](float sample, float gain) { return std::abs(sample) < damaged ? sample * gain : 0; });
  if (gain) std::copy_n(gains, count, gain);
  return true;
}

void limiter_free(limiter* self) { delete self; }
