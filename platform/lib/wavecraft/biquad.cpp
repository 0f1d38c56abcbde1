// The usual bilinear transforms of second-order analogue filters.
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>

#include "wavecraft.h"

namespace {

struct Fraction {
  std::array<double, 3> b, a;
};

std::optional<Fraction> transfer_function(const wc_biquad_params& params) {
  if (params.type == WC_BIQUAD_NONE) return Fraction{{1, 0, 0}, {1, 0, 0}};
  const bool realisable = params.frequency > 0 && params.frequency < params.sample_rate / 2 && params.q > 0;
  if (!realisable) return std::nullopt;

  const double angle = 2 * std::numbers::pi * params.frequency / params.sample_rate;
  const double cos = std::cos(angle);
  const double alpha = std::sin(angle) / (2 * params.q);
  const double root = std::pow(10, params.gain / 40);  // of the linear gain
  const std::array poles{1 + alpha, -2 * cos, 1 - alpha};

  // A high shelf is the low one, mirrored at a quarter of the rate.
  const auto shelf = [&](double side) {
    const double slope = 2 * std::sqrt(root) * alpha, above = root + 1, below = root - 1, c = side * cos;
    return Fraction{
        {root * (above - below * c + slope), side * 2 * root * (below - above * c), root * (above - below * c - slope)},
        {above + below * c + slope, side * -2 * (below + above * c), above + below * c - slope}};
  };
  switch (params.type) {
    case WC_BIQUAD_PEAKING:
      return Fraction{{1 + alpha * root, -2 * cos, 1 - alpha * root}, {1 + alpha / root, -2 * cos, 1 - alpha / root}};
    case WC_BIQUAD_LOW_SHELF:
      return shelf(1);
    case WC_BIQUAD_HIGH_SHELF:
      return shelf(-1);
    case WC_BIQUAD_LOW_PASS:
      return Fraction{{(1 - cos) / 2, 1 - cos, (1 - cos) / 2}, poles};
    case WC_BIQUAD_BAND_PASS:
      return Fraction{{alpha, 0, -alpha}, poles};
    case WC_BIQUAD_HIGH_PASS:
      return Fraction{{(1 + cos) / 2, -(1 + cos), (1 + cos) / 2}, poles};
    case WC_BIQUAD_ALL_PASS:
      return Fraction{{1 - alpha, -2 * cos, 1 + alpha}, poles};
    case WC_BIQUAD_NOTCH:
      return Fraction{{1, -2 * cos, 1}, poles};
    default:
      return std::nullopt;
  }
}

}  // namespace

double wc_util_db_to_linear(double db) { return std::pow(10, db / 20); }

bool wc_biquad_calc_coeffs(const wc_biquad_params* params, double coefficients[5]) {
  const auto fraction = params && coefficients ? transfer_function(*params) : std::nullopt;
  if (!fraction) return false;
  const auto& [b, a] = *fraction;
  const std::array divided{b[0] / a[0], b[1] / a[0], b[2] / a[0], a[1] / a[0], a[2] / a[0]};
  if (!std::ranges::all_of(divided, [](double value) { return std::isfinite(value); })) return false;
  std::ranges::copy(divided, coefficients);
  return true;
}
