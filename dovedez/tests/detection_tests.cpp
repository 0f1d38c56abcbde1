#include <gtest/gtest.h>

#include "audio_common/device_events.h"
#include "base/tests/support.h"
#include "dovedez/sysfs_interruptor/interruptor.h"
#include "dovedez/zeva_detector/detection_machine.h"

namespace dovedez::zeva_detector {
namespace {

constexpr double edges[] = {0, 0.1263, 0.25, 0.3765, 0.5, 0.6265, 0.75, 0.8765, 1, 1.1263};

struct Burst {
  const char* name;
  bool matches;
  std::vector<int> late;  // edges that are 20 ms off
  std::chrono::milliseconds quiet = 1s;
  int count = 10;
  bool inverted = false;
  const char* time_line = "Timestamp: 2025-01-01 {:.4f}";
};

TEST(DetectionMachine, KnowsTheAccessorysRhythm) {
  const Burst bursts[] = {
      {"exact", true},
      {"one edge off", true, {3}},
      {"two edges off", false, {3, 8}},
      {"too soon", false, {}, 900ms},
      {"nine edges", false, {}, 1s, 9},
      {"upside down", false, {}, 1s, 10, true},
      {"no number", false, {}, 1s, 10, false, "Timestamp:{:.4f}"},
      {"not a number", false, {}, 1s, 10, false, "Timestamp: nan"},
  };
  for (const Burst& burst : bursts) {
    DetectionMachine machine({});
    // They all arrive at once: the rhythm is in the printed times.
    const Clock::Steady now = Clock::Steady() + burst.quiet;
    for (int edge = 0; edge < burst.count; ++edge) {
      const double time = 1.7e9 + edges[edge] + 0.02 * std::ranges::count(burst.late, edge);
      machine.step(audio_common::device_event_begin, now);
      machine.step(fmt::format(fmt::runtime(burst.time_line), time), now);
      machine.step("[port = '1']", now);
      machine.step(fmt::format("[state (Active) = '{:d}']", (edge % 2 == 0) != burst.inverted), now);
      machine.step(audio_common::device_event_end, now);
    }
    EXPECT_EQ(machine.verify_signal(), burst.matches) << burst.name;
    machine.drop_event();  // as when vazuzedod has ended
    EXPECT_FALSE(machine.verify_signal()) << burst.name;
  }
}

TEST(Interruptor, FindsTheLinkToItsLine) {
  namespace fs = std::filesystem;
  const base::TemporaryDirectory gpio;
  fs::create_directories(gpio / "gpio12/dize_zezod_ido");
  fs::create_symlink("../my_dize_zezod_ido", gpio / "gpio5");
  for (const char* name : {"gpiochip0", "gpio"}) fs::create_symlink("../dize_zezod_ido", gpio / name);
  EXPECT_EQ(sysfs_interruptor::find_gpio(gpio.path()), std::nullopt);
  fs::create_symlink("../../devices/dize_zezod_ido/", gpio / "gpio17");
  EXPECT_EQ(sysfs_interruptor::find_gpio(gpio.path()), 17);
}

}  // namespace
}  // namespace dovedez::zeva_detector
