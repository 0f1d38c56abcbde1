// The plug-in as a whole is tested through the analytics host.
#include <gmock/gmock.h>
#include <numeric>

#include "analytics/spa/classify/coughs.h"
#include "analytics/spa/classify/windows.h"

namespace analytics::spa::classify {
namespace {

using testing::ElementsAre;

TEST(Windows, AreTheNewestSamplesAndComeOnce) {
  const auto windows = Windows::create(4);
  auto append = [&, next = 1.0f](std::size_t count) mutable {
    std::vector<float> samples(count);
    for (float& sample : samples) sample = next++;
    windows->append(samples.data(), count);
    return windows->hand_over();
  };
  EXPECT_FALSE(append(1));
  EXPECT_TRUE(windows->take().empty());
  EXPECT_TRUE(append(1));
  const auto first = windows->take();
  EXPECT_TRUE(windows->take().empty());
  EXPECT_TRUE(append(3) && append(2) && append(3));
  EXPECT_THAT(first, ElementsAre(0, 0, 1, 2));
  EXPECT_THAT(windows->take(), ElementsAre(7, 8, 9, 10));
  EXPECT_TRUE(append(21));  // more than the ring holds
  EXPECT_THAT(windows->take(), ElementsAre(28, 29, 30, 31));
}

TEST(Windows, ADamagedSampleSilencesOnlyItsNeighbours) {
  const auto windows = Windows::create(1024);
  std::vector<float> samples(1024, 1);
  samples[500] = NAN;
  windows->append(samples.data(), samples.size());
  ASSERT_TRUE(windows->hand_over());
  const auto window = windows->take();
  EXPECT_EQ(std::ranges::count(window, 0), 32);
  EXPECT_EQ(std::ranges::count(window, 1), 1024 - 32);
}

TEST(Coughs, MakeAFitWhenEnoughComeInTime) {
  const struct {
    int coughs;
    std::vector<int> heard, fits;
  } cases[] = {
      {4, {0, 3, 6, 9, 12, 15, 18, 21}, {9, 21}},
      {3, {0, 1, 2, 3, 4, 5, 6}, {6}},
      {3, {0, 20, 31, 50}, {50}},
      {1, {0, 2, 3}, {0, 3}},
      {10, {0, 3, 6, 9, 12, 15, 18, 21, 24, 27}, {27}},
      {2, {3600, 0, 3}, {3}},  // the clock was set back
  };
  for (const auto& [coughs, heard, fits] : cases) {
    CoughHistory history;
    std::vector<int> found;
    for (const int second : heard)
      if (history.completes_fit(1'700'000'000 + second, coughs, 30)) found.push_back(second);
    EXPECT_EQ(found, fits);
  }
}

}  // namespace
}  // namespace analytics::spa::classify
