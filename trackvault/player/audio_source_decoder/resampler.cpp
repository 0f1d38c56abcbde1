#include "trackvault/player/audio_source_decoder/resampler.h"

#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>

namespace trackvault::player::audio_source_decoder {

namespace {

constexpr std::uint64_t no_limit = std::numeric_limits<std::uint64_t>::max();

// The weights of four samples in a row for a place between the second and the third.
std::array<float, 4> cubic_weights(float x) {
  const float before = x + 1, after = x - 1, far = x - 2;
  return {-x * after * far / 6, before * after * far / 2, -before * x * far / 2, before * x * after / 6};
}

// Flat up to 18 kHz, silent from 30 kHz on, which would be heard as 18 kHz again. An odd number of weights,
// one more than a multiple of four.
std::vector<float> low_pass_weights(int sample_rate) {
  constexpr double middle_frequency = 24000, transition = 12000;
  constexpr int most_beside = 120;  // a header may claim any rate
  const int beside = std::min(static_cast<int>(2.75 * sample_rate / transition) / 2 * 2 + 2, most_beside);
  const double step = 2 * std::numbers::pi * middle_frequency / sample_rate;
  std::vector<float> weights;
  for (int i = -beside; i <= beside; ++i) {
    const double sinc = i == 0 ? 1 : std::sin(step * i) / (step * i);
    const double x = std::numbers::pi * i / (beside + 1);
    const double blackman = 0.42 + 0.5 * std::cos(x) + 0.08 * std::cos(2 * x);
    weights.push_back(static_cast<float>(sinc * blackman));
  }
  const float sum = std::accumulate(weights.begin(), weights.end(), 0.0f);
  for (float& weight : weights) weight /= sum;
  return weights;
}

}  // namespace

Resampler::Resampler(int source_rate)
    : source_rate_(source_rate), whole_step_(static_cast<std::size_t>(source_rate / output_rate)) {
  if (source_rate == output_rate) return;
  const int unit = std::gcd(source_rate, output_rate);
  part_step_ = static_cast<std::size_t>(source_rate % output_rate / unit);
  places_ = static_cast<std::size_t>(output_rate / unit);

  // An odd rate has so many places that the table would be large: there the cubic has to do.
  constexpr std::size_t most_filtered_places = 1000;
  const bool filtered = source_rate > output_rate && places_ <= most_filtered_places;
  const std::vector<float> low_pass = filtered ? low_pass_weights(source_rate) : std::vector<float>{1};
  taps_ = low_pass.size() + 3;
  weights_.assign(places_ * taps_, 0.0f);
  for (std::size_t place = 0; place < places_; ++place) {
    const auto cubic = cubic_weights(static_cast<float>(place) / static_cast<float>(places_));
    float* const weights = &weights_[place * taps_];
    for (std::size_t i = 0; i < low_pass.size(); ++i) {
      for (std::size_t j = 0; j < cubic.size(); ++j) weights[i + j] += low_pass[i] * cubic[j];
    }
  }
  // The silence before the first sample, which is the cubic's second in the middle of the low-pass.
  for (auto& side : sides_) side.assign(low_pass.size() / 2 + 1, 0.0f);
}

void Resampler::process(std::span<const float> left, std::span<const float> right, std::vector<StereoFrame>& out) {
  taken_ += left.size();
  if (source_rate_ == output_rate) {
    const std::size_t old = out.size();
    out.resize(old + left.size());
    for (std::size_t i = 0; i < left.size(); ++i) out[old + i] = {to_sample(left[i]), to_sample(right[i])};
    return;
  }
  sides_[0].insert(sides_[0].end(), left.begin(), left.end());
  sides_[1].insert(sides_[1].end(), right.begin(), right.end());
  interpolate(out, no_limit);
}

void Resampler::finish(std::vector<StereoFrame>& out) {
  if (source_rate_ == output_rate) return;
  for (auto& side : sides_) side.insert(side.end(), taps_, 0.0f);
  interpolate(out, taken_ * output_rate / static_cast<std::uint64_t>(source_rate_) - given_);
}

void Resampler::interpolate(std::vector<StereoFrame>& out, std::uint64_t most) {
  if (taps_ == 4) {
    const auto weigh = [](const float* weights, const float* samples) {
      return weights[0] * samples[0] + weights[1] * samples[1] + weights[2] * samples[2] + weights[3] * samples[3];
    };
    return interpolate_by(weigh, out, most);
  }
  const auto weigh = [taps = taps_](const float* weights, const float* samples) {
    std::array<float, 4> sums{};  // four at a time instead of each waiting for the last
    for (std::size_t i = 0; i < taps; i += 4) {
      for (std::size_t j = 0; j < 4; ++j) sums[j] += weights[i + j] * samples[i + j];
    }
    return sums[0] + sums[1] + (sums[2] + sums[3]);
  };
  interpolate_by(weigh, out, most);
}

template <class Weigh>
void Resampler::interpolate_by(Weigh weigh, std::vector<StereoFrame>& out, std::uint64_t most) {
  const std::size_t available = sides_[0].size();
  const std::size_t old = out.size();
  const float* left = sides_[0].data();
  const float* right = sides_[1].data();
  while (first_ + taps_ <= available && out.size() - old < most) {
    const float* weights = &weights_[place_ * taps_];
    out.push_back({to_sample(weigh(weights, left + first_)), to_sample(weigh(weights, right + first_))});
    first_ += whole_step_;
    place_ += part_step_;
    if (place_ >= places_) {
      place_ -= places_;
      ++first_;
    }
  }
  given_ += out.size() - old;

  const std::size_t done = std::min(first_, available);
  for (auto& side : sides_) side.erase(side.begin(), side.begin() + static_cast<std::ptrdiff_t>(done));
  first_ -= done;
}

}  // namespace trackvault::player::audio_source_decoder
