#include <array>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <regex>
#include <wavecraft.h>

#include "base/owned.h"

namespace {

using Coefficients = std::array<double, 5>;

Coefficients of_sox(const std::string& effect) {
  const base::Owned<FILE, pclose> sox(popen(("sox --plot gnuplot -r 48000 -n -n " + effect).c_str(), "r"));
  std::string plot(4096, '\0');
  plot.resize(std::fread(plot.data(), 1, plot.size(), sox.get()));
  std::smatch found;
  if (!std::regex_search(plot, found, std::regex("b0=(.*); b1=(.*); b2=(.*); a1=(.*); a2=(.*)"))) return {};
  return {std::stod(found[1]), std::stod(found[2]), std::stod(found[3]), std::stod(found[4]), std::stod(found[5])};
}

TEST(Biquad, IsWhatSoxComputes) {
  const std::pair<std::uint32_t, const char*> cases[]{
      {WC_BIQUAD_PEAKING, "equalizer 1000 1.5q 6"}, {WC_BIQUAD_LOW_SHELF, "bass 6 1000 1.5q"},
      {WC_BIQUAD_HIGH_SHELF, "treble 6 1000 1.5q"}, {WC_BIQUAD_LOW_PASS, "lowpass 1000 1.5q"},
      {WC_BIQUAD_HIGH_PASS, "highpass 1000 1.5q"},  {WC_BIQUAD_BAND_PASS, "bandpass 1000 1.5q"},
      {WC_BIQUAD_NOTCH, "bandreject 1000 1.5q"},    {WC_BIQUAD_ALL_PASS, "allpass 1000 1.5q"}};
  for (const auto& [type, effect] : cases) {
    const wc_biquad_params params{48000, type, 1000, 6, 1.5};
    Coefficients ours{};
    ASSERT_TRUE(wc_biquad_calc_coeffs(&params, ours.data()));
    EXPECT_THAT(ours, testing::Pointwise(testing::DoubleNear(1e-13), of_sox(effect))) << effect;
  }
}

TEST(Biquad, NothingPassesEverythingAndHalfTheRateWritesNothing) {
  const wc_biquad_params none{}, too_high{32000, WC_BIQUAD_NOTCH, 16000, 0, 1};
  Coefficients coefficients{9, 9, 9, 9, 9};
  EXPECT_TRUE(wc_biquad_calc_coeffs(&none, coefficients.data()));
  EXPECT_FALSE(wc_biquad_calc_coeffs(&too_high, coefficients.data()));
  EXPECT_THAT(coefficients, testing::ElementsAre(1, 0, 0, 0, 0));
}

}  // namespace
