#include <gtest/gtest.h>
#include <random>

#include "analytics/spa/spl/processor.h"

namespace {

constexpr std::array<float, 5> none{};
const SPLCorrFilter flat(none, none, none, none, std::array{1.0f});
const SPLCorrFilter by_20_db(none, none, none, none, std::array{10.0f});

// Blocks of one millisecond.
struct Meter : SPLProcessor {
  Meter(const char* frequency, const char* time, float span = 60, const SPLCorrFilter& correction = flat)
      : SPLProcessor(frequency, time, span, 85, 0, 48, correction) {}

  // Gives the highest level on the way.
  float hear(double frequency, double amplitude, int milliseconds) {
    float highest = -INFINITY;
    for (int block = 0; block < milliseconds; ++block) {
      float samples[48];
      for (float& sample : samples) sample = amplitude * std::sin(2 * M_PI * frequency * clock++ / 48000);
      calculate_metrics(samples);
      highest = std::max(highest, get_spl());
    }
    return highest;
  }
  long clock = 0;
};

// IEC 61672-1, annex E.
double standard(char weighting, double frequency) {
  const auto gain = [&](double f) {
    const double square = f * f, c = square / (square + 20.598997 * 20.598997) / (square + 12194.217 * 12194.217);
    return weighting == 'C'
               ? c
               : c * square / std::sqrt((square + 107.65265 * 107.65265) * (square + 737.86223 * 737.86223));
  };
  return 20 * std::log10(gain(frequency) / gain(1000));
}

TEST(Processor, FollowsTheStandardsCurves) {
  const std::pair<double, double> below_standard[] = {{10, 0},      {16, 0},      {31.5, 0},   {100, 0},  {400, 0},
                                                      {1000, 0},    {2500, 0},    {4000, 0},   {6300, 0}, {8000, 0.5},
                                                      {10000, 1.2}, {12500, 2.7}, {16000, 6.2}};
  for (const char* weighting : {"A", "C"}) {
    for (const auto& [frequency, below] : below_standard) {
      Meter meter(weighting, "fast", 2);
      meter.hear(frequency, M_SQRT2, 5000);
      EXPECT_NEAR(meter.get_leq(), standard(*weighting, frequency) - below, 0.25) << weighting << ' ' << frequency;
    }
  }
}

TEST(Processor, RisesAndFallsAsItsTimeWeighting) {
  for (const auto& [time, burst, fall] : {std::tuple("fast", 1.0, 34.7), std::tuple("slow", 7.4, 4.35)}) {
    Meter meter("A", time);
    const float peak = meter.hear(4000, 1, 200), steady = meter.hear(4000, 1, 10000);
    EXPECT_NEAR(steady - peak, burst, 0.1) << time;
    meter.hear(0, 0, 1000);
    EXPECT_NEAR(steady - meter.get_spl(), fall, 0.05) << time;
  }
}

TEST(Processor, SummarisesItsHistory) {
  Meter meter("Z", "peak", 10, by_20_db);
  meter.hear(1000, M_SQRT2, 1);
  EXPECT_EQ(meter.get_leq(), -INFINITY);  // covers the blocks before the newest
  meter.hear(1000, M_SQRT2, 5000);
  meter.hear(1000, 10 * M_SQRT2, 2000);
  EXPECT_NEAR(meter.get_l10(), 40, 0.05);
  EXPECT_NEAR(meter.get_l50(), 20, 0.05);
  EXPECT_EQ(meter.get_l90(), 0);  // the empty history
  EXPECT_NEAR(meter.get_leq(), 10 * std::log10(0.5 * 100 + 0.2 * 10000), 0.1);
  EXPECT_NEAR(meter.get_sel(), meter.get_leq() + 10, 0.001);
  meter.hear(0, 0, 15000);
  EXPECT_EQ(meter.get_l50(), -INFINITY);
  EXPECT_TRUE(meter.is_below_threshold_lower());

  std::vector<float> values{4, 2, 1, 3};
  for (const auto& [percent, level] : {std::pair(50.0f, 2.5f), {10, 1}, {90, 4}})
    EXPECT_EQ(SPLProcessor::calculate_percentile(values, percent), level);
}

TEST(Processor, HearsOnAfterADamagedSample) {
  for (const float damaged : {100.0f, -3e38f, INFINITY, NAN}) {
    Meter meter("A", "fast");
    const float level = meter.hear(1000, 1, 3000), average = meter.get_leq();
    meter.calculate_metrics(std::vector<float>(48, damaged));
    EXPECT_NEAR(meter.hear(1000, 1, 1000), level, 0.1) << damaged;
    EXPECT_NEAR(meter.get_leq(), average, 2) << damaged;
  }
}

TEST(CorrectionFilter, ADamagedSampleSilencesOnlyItsNeighbours) {
  SPLCorrFilter filter = flat;
  std::vector<float> samples(1024, 1), output(samples.size());
  samples[500] = NAN;
  filter.apply(samples, output);
  EXPECT_EQ(std::ranges::count(output, 0), 32);
  EXPECT_EQ(std::ranges::count(output, 1), samples.size() - 32);
}

TEST(Processor, KeepsItsStateUnlessTheWeightingChanges) {
  Meter meter("A", "slow");
  const float level = meter.hear(1000, 1, 5000);
  EXPECT_FALSE(meter.set_freq_weighting("a") || meter.set_time_weighting("Slow") || meter.set_threshold_upper(160.1f));
  EXPECT_TRUE(meter.set_time_weighting("slow"));
  EXPECT_NEAR(meter.hear(1000, 1, 1), level, 0.01);
  EXPECT_TRUE(meter.set_time_weighting("fast"));
  EXPECT_LT(meter.hear(1000, 1, 1), level - 20);
  EXPECT_THROW(meter.calculate_metrics(std::vector<float>(47)), std::range_error);
  EXPECT_THROW(Meter("B", "slow"), std::invalid_argument);
}

TEST(CorrectionFilter, EqualsItsEquationsHoweverTheStreamIsCut) {
  std::minstd_rand random;
  const auto noise = [&](std::size_t count, float size) {
    std::vector<float> values(count);
    for (float& value : values) value = std::uniform_real_distribution(-size, size)(random);
    return values;
  };
  const auto c = noise(20, 0.45), taps = noise(201, 1), x = noise(4000, 1);
  const auto five = [&](int first) { return SPLCorrFilter::Coefficients(&c[first], 5); };
  SPLCorrFilter filter(five(0), five(5), five(10), five(15), taps);
  std::vector<float> y(x.size());
  for (std::size_t start = 0; const std::size_t count : {1, 31, 0, 1024, 2500, 444}) {
    filter.apply(std::span(x).subspan(start, count), std::span(y).subspan(start, count));
    start += count;
  }

  double y1[5]{}, y2[5]{};
  for (std::size_t n = 0; n < x.size(); ++n) {
    double sum = 0;
    for (int j = 0; j < 5; ++j) {
      const double out = c[10 + j] * x[n] + c[15 + j] * (n ? x[n - 1] : 0) - c[j] * y1[j] - c[5 + j] * y2[j];
      y2[j] = y1[j];
      sum += y1[j] = out;
    }
    for (std::size_t k = 0; k < taps.size() && k <= n; ++k) sum += taps[k] * x[n - k];
    ASSERT_NEAR(y[n], sum, 1e-4) << n;
  }
}

}  // namespace
