#include "platform/lib/tivan/model.h"

#include <bit>
#include <cmath>
#include <complex>
#include <numbers>
#include <numeric>
#include <sstream>

namespace platform::tivan {

namespace {

using Complex = std::complex<double>;

constexpr std::size_t largest_tensor = 1 << 20;

// In place; the length is a power of two.
void fourier_transform(std::span<Complex> values) {
  const std::size_t count = values.size();
  for (std::size_t i = 1, reversed = 0; i < count; ++i) {
    for (std::size_t bit = count / 2; !((reversed ^= bit) & bit);) bit /= 2;
    if (i < reversed) std::swap(values[i], values[reversed]);
  }
  for (std::size_t half = 1; half < count; half *= 2) {
    const Complex step = std::polar(1.0, -std::numbers::pi / half);
    for (std::size_t start = 0; start < count; start += 2 * half) {
      Complex turn = 1;
      for (std::size_t i = start; i < start + half; ++i, turn *= step) {
        const Complex odd = values[i + half] * turn;
        values[i + half] = values[i] - odd;
        values[i] += odd;
      }
    }
  }
}

}  // namespace

std::optional<Model> Model::parse(const std::string& text) {
  std::istringstream words(text);
  words.imbue(std::locale::classic());
  Model model;
  std::string magic, kind;
  if (!(words >> magic >> kind >> model.inputs_ >> model.outputs_) || magic != "tivan-model") return {};
  if (model.inputs_ < 1 || model.inputs_ > largest_tensor || model.outputs_ < 1 || model.outputs_ > largest_tensor)
    return {};
  for (float number; words >> number;) model.numbers_.push_back(number);
  if (!words.eof()) return {};

  if (kind == "bands" && std::has_single_bit(model.inputs_) && model.numbers_.size() == 1 + 2 * model.outputs_)
    return model;
  if ((kind != "floats" && kind != "bytes") || model.numbers_.size() != (model.inputs_ + 1) * model.outputs_) return {};
  model.kind_ = kind == "bytes" ? Kind::bytes : Kind::floats;
  return model;
}

std::string Model::run(std::span<const float> input) const {
  const std::vector<float> values = kind_ == Kind::bands ? band_shares(input) : dense_layer(input);
  if (kind_ != Kind::bytes) return {reinterpret_cast<const char*>(values.data()), values.size() * sizeof(float)};
  std::string bytes;
  for (const float value : values) bytes += static_cast<char>(std::lround(255 * value));
  return bytes;
}

// Without their mean, and under a Hann window.
std::vector<float> Model::band_shares(std::span<const float> samples) const {
  const double mean = std::accumulate(samples.begin(), samples.end(), 0.0) / inputs_;
  std::vector<Complex> spectrum(inputs_);
  for (std::size_t i = 0; i < inputs_; ++i)
    spectrum[i] = (samples[i] - mean) * (1 - std::cos(2 * std::numbers::pi * i / inputs_));
  fourier_transform(spectrum);

  std::vector<double> energies(outputs_);
  double total = 0;
  for (std::size_t bin = 0; bin <= inputs_ / 2; ++bin) {
    const double frequency = double{numbers_[0]} * bin / inputs_, energy = std::norm(spectrum[bin]);
    total += energy;
    for (std::size_t band = 0; band < outputs_; ++band)
      if (frequency >= numbers_[1 + 2 * band] && frequency <= numbers_[2 + 2 * band]) energies[band] += energy;
  }
  std::vector<float> shares;
  for (const double energy : energies) shares.push_back(total > 0 ? static_cast<float>(energy / total) : 0);
  return shares;
}

std::vector<float> Model::dense_layer(std::span<const float> input) const {
  std::vector<float> scores;
  for (auto weights = numbers_.begin(); weights != numbers_.end(); weights += inputs_ + 1)
    scores.push_back(1 / (1 + std::exp(-std::inner_product(input.begin(), input.end(), weights, weights[inputs_]))));
  return scores;
}

}  // namespace platform::tivan
