#include "trackvault/player/audio_source_decoder/resampler.h"

#include <algorithm>
#include <limits>
#include <numeric>

namespace trackvault::player::audio_source_decoder {

namespace {

constexpr std::uint64_t no_limit = std::numeric_limits<std::uint64_t>::max();

// The weights of four samples in a row for a place between the second and the third.
std::array<float, 4> cubic_weights(float x) {
  const float before = x + 1, after = x - 1, far = x - 2;
  return {-x * after * far / 6, before * after * far / 2, -before * x * far / 2, before * x * after / 6};
}

float weighted(const std::array<float, 4>& weights, const float* samples) {
  return weights[0] * samples[0] + weights[1] * samples[1] + weights[2] * samples[2] + weights[3] * samples[3];
}

}  // namespace

Resampler::Resampler(int source_rate)
    : source_rate_(source_rate), whole_step_(static_cast<std::size_t>(source_rate / output_rate)) {
  if (source_rate == output_rate) return;
  const int unit = std::gcd(source_rate, output_rate);
  part_step_ = static_cast<std::size_t>(source_rate % output_rate / unit);
  for (int place = 0; place < output_rate; place += unit) {
    weights_.push_back(cubic_weights(static_cast<float>(place) / output_rate));
  }
  for (auto& side : sides_) side.assign(1, 0.0f);  // the silence before the first sample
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
  for (auto& side : sides_) side.insert(side.end(), 2, 0.0f);
  interpolate(out, taken_ * output_rate / source_rate_ - given_);
}

void Resampler::interpolate(std::vector<StereoFrame>& out, std::uint64_t most) {
  const std::size_t available = sides_[0].size();
  const std::size_t old = out.size();
  const float* left = sides_[0].data();
  const float* right = sides_[1].data();
  while (position_ + 2 < available && out.size() - old < most) {
    const Weights& weights = weights_[part_];
    const std::size_t first = position_ - 1;
    out.push_back({to_sample(weighted(weights, left + first)), to_sample(weighted(weights, right + first))});
    position_ += whole_step_;
    part_ += part_step_;
    if (part_ >= weights_.size()) {
      part_ -= weights_.size();
      ++position_;
    }
  }
  given_ += out.size() - old;

  const std::size_t done = std::min(position_ - 1, available);
  for (auto& side : sides_) side.erase(side.begin(), side.begin() + static_cast<std::ptrdiff_t>(done));
  position_ -= done;
}

}  // namespace trackvault::player::audio_source_decoder
