#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>

#include "wavecraft.h"

struct wc_envelope {
  // In double precision, since a slow release in single precision stops short of its goal.
  double value = 0;
  double remains = 0;                      // of the distance to the input, after one sample of release
  std::uint32_t hold = 0, still_held = 0;  // samples
  bool minima = false;
};

namespace {

// Ends a release before its numbers get so small that the processor slows down.
constexpr double arrived = 1e-20;

template <class Reaches>
void follow(wc_envelope& envelope, const float* input, float* output, std::size_t count, Reaches reaches) {
  double value = envelope.value;
  std::uint32_t still_held = envelope.still_held;
  for (std::size_t i = 0; i < count; ++i) {
    const double sample = input[i];
    if (reaches(sample, value)) {
      value = sample;
      still_held = envelope.hold;
    } else if (still_held > 0) {
      --still_held;
    } else {
      const double distance = (value - sample) * envelope.remains;
      value = std::abs(distance) > arrived ? sample + distance : sample;
    }
    output[i] = static_cast<float>(value);
  }
  envelope.value = value;
  envelope.still_held = still_held;
}

}  // namespace

wc_envelope* wc_envelope_new(const wc_envelope_params* params) {
  std::unique_ptr<wc_envelope> envelope(new (std::nothrow) wc_envelope);
  return wc_envelope_update(envelope.get(), params, true) ? envelope.release() : nullptr;
}

bool wc_envelope_update(wc_envelope* envelope, const wc_envelope_params* params, bool reset) {
  if (!envelope || !params || !(params->sample_rate > 0 && params->hold >= 0 && params->release >= 0)) return false;
  const auto samples = [&](double milliseconds) { return milliseconds / 1000 * params->sample_rate; };
  envelope->hold = static_cast<std::uint32_t>(std::fmin(samples(params->hold), UINT32_MAX));
  envelope->remains = params->release > 0 ? std::exp(-1 / samples(params->release)) : 0;
  envelope->minima = params->minima;
  envelope->still_held = reset ? 0 : std::min(envelope->still_held, envelope->hold);
  if (reset) envelope->value = params->initial;
  return true;
}

bool wc_envelope_process(wc_envelope* envelope, const float* input, float* output, size_t count) {
  if (!envelope || !input || !output) return false;
  if (envelope->minima) {
    follow(*envelope, input, output, count, std::less_equal());
  } else {
    follow(*envelope, input, output, count, std::greater_equal());
  }
  return true;
}

void wc_envelope_free(wc_envelope* envelope) { delete envelope; }
