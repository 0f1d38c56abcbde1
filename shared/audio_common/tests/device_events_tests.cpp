#include <fmt/format.h>

#include "audio_common/device_events.h"
#include "audio_common/tests/manual_clock.h"
#include "support.h"

namespace audio_common {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view begin = "---- Event ------------------------";
constexpr std::string_view end = "-----------------------------------";

TEST(DeviceEventParser, PutsLinesTogether) {
  DeviceEventParser parser;
  std::vector<DeviceEvent> events;
  for (const std::string_view line : std::initializer_list<std::string_view>{
           end, "[a = '1']", begin, "[lost = '1']", begin, "Timestamp: 2025-01-01 12.5", "[DiskStatus = 'OK']",
           "[twice = 'x']", "[twice = 'y = 'z']", "[", "[]]", "[none]", "noise", end, "[b = '2']", end})
    if (auto event = parser.line(line)) events.push_back(std::move(*event));
  const DeviceEvent expected{{"Timestamp", "12.5"}, {"DiskStatus", "OK"}, {"twice", "y"}};
  EXPECT_EQ(events, std::vector{expected});
}

TEST(DeviceEvents, StartsTheProgramAgainWhenItEnds) {
  const TemporaryDirectory directory;
  const std::string program = directory / "vazuzedod";
  const std::string started = directory / "started";
  // The second one stays.
  write_text(program, fmt::format("#!/bin/sh\necho $$ >> {0}\n"
                                  "printf '%s\\n' '{1}' \"[arguments = '$*']\" '{2}'\n"
                                  "[ $(wc -l < {0}) = 2 ] && exec sleep 1000\n",
                                  started, begin, end));
  std::filesystem::permissions(program, std::filesystem::perms::owner_all);
  const std::string path = std::getenv("PATH");
  ::setenv("PATH", (directory.path() + ":" + path).c_str(), 1);

  asio::io_context io;
  ManualClock clock(io.get_executor(), {});
  std::optional<DeviceEvents> events(std::in_place, std::vector<std::string>{"-r", "DiskID=SD_DISK"}, "test", clock);
  const auto expect_event = [&] {
    run(io, [](DeviceEvents& events) -> Task<> {
      const DeviceEvent event = co_await events.next();
      EXPECT_EQ(event, (DeviceEvent{{"arguments", "-r DiskID=SD_DISK"}}));
    }(*events));
  };
  expect_event();

  // The program has ended; the next event comes from a new one, after a pause.
  Tasks tasks(io.get_executor());
  tasks.spawn([](DeviceEvents& events) -> Task<> { co_await events.next(); }(*events));
  for (int i = 0; i < 3000 && !tasks.empty(); ++i) {
    clock.advance(100ms);
    io.restart();
    io.run_for(20ms);
  }
  EXPECT_TRUE(tasks.empty());

  events.reset();
  std::ifstream pids(started);
  int first = 0, second = 0;
  pids >> first >> second;
  ASSERT_TRUE(first && second);
  // Neither runs on, nor is a zombie left.
  for (int i = 0; i < 3000 && ::kill(second, 0) == 0; ++i) ::usleep(10'000);
  EXPECT_NE(::kill(first, 0), 0);
  EXPECT_NE(::kill(second, 0), 0);
  ::setenv("PATH", path.c_str(), 1);
}

}  // namespace
}  // namespace audio_common
