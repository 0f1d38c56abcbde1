// Computing 31 days of a site's schedules, by number of schedules and by period of their announcements. The time
// grows with the number of events: items per second fall only as far as sorting and the caches make them.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "cuecaster/model/compute.h"

namespace bench {

using namespace cuecaster::model;

// Working hours, and `count` schedules that follow them with announcements every `period` seconds.
SchedulerConf site(std::int64_t count, std::int64_t period) {
  const auto transform = Interval<std::optional<FlexibleTime>>{RelativeTime{std::nullopt, -900}, std::nullopt,
                                                               static_cast<std::uint32_t>(period), 60u};
  SchedulerConf configuration;
  configuration.date_classifications["workdays"] =
      OnDayOfTheWeek{InInterval<Weekday>{Bounds<Weekday>{Weekday::Mon, Weekday::Sat}}};
  ScheduleEntry open;
  open.if_date = Matches{"workdays"};
  open.events =
      AbsoluteEvents{{{"open", Interval<TimeOfDay>{{8 * 3600, 0}, {20 * 3600, 0}, std::nullopt, std::nullopt}}}};
  configuration.schedules["workingHours"] = {"Working hours", "shop", true, {}, {{"0", open}}};
  for (std::int64_t i = 0; i < count; ++i) {
    ScheduleEntry entry;
    entry.activity_ids = {"5c1c9a52-5b5e-4c39-9f0e-7a1a4c1f0a11", fmt::format("announcement {}", i)};
    entry.default_index = 1;
    entry.events = RelativeEvents{"workingHours", transform};
    configuration.schedules[fmt::format("7d0d2d3e-0000-4000-8000-{:012}", i)] = {
        "Announcements", "shop", true, {{"trackvault", "mainMusicPlayer"}}, {{"0", entry}}};
  }
  return configuration;
}

void month(benchmark::State& state) {
  const SchedulerConf configuration = site(state.range(0), state.range(1));
  std::size_t events = 0;
  for (auto _ : state) {
    ComputeContext context(configuration);
    for (int day = 0; day < 31; ++day) {
      events +=
          context.compute_day_events(Date(std::chrono::year(2025) / 3 / 1) + std::chrono::days(day)).value().size();
    }
  }
  state.SetItemsProcessed(static_cast<std::int64_t>(events));
  state.counters["events"] = static_cast<double>(events) / static_cast<double>(state.iterations());
}
BENCHMARK(month)
    ->ArgNames({"schedules", "period"})
    ->Args({100, 3600})
    ->Args({1000, 3600})
    ->Args({10000, 3600})
    ->Args({100, 360})
    ->Args({100, 36})
    ->Unit(benchmark::kMillisecond);

}  // namespace bench

BENCHMARK_MAIN();
