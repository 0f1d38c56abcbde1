#include "cuecaster/engine/ticker.h"

#include "audio_common/logging.h"

namespace cuecaster::engine {

namespace log = audio_common::log;
using namespace std::chrono_literals;

namespace {

constexpr std::string_view log_target = "cuecaster::scheduler_monitor";
// A larger step between two ticks means that the clock was set, or that the device slept: what lies between is over.
constexpr auto largest_step = 300s;

void notify(const CuecasterContext& context, const DateTime& now, bool with_time, bool with_state) {
  if (context.clients.empty() || !(with_time || with_state)) return;
  std::vector<Notification> notifications;
  if (with_time) notifications.push_back({"time", now});
  if (with_state) notifications.push_back({ongoing_state_path, context.ongoing_state()});
  send_to_all(context.clients, build_batch(notifications));
}

void jump_to(CuecasterContext& context, const DateTime& now) {
  log::info("cuecaster::cuecaster_context",
            "Significant time jump detected. Ignoring triggers and adjusting accordingly.");
  auto executor =
      Executor::rebuild_and_catch_up(now, context.configuration(), Executor::OverfullDay::LeaveOut, &context.executor);
  if (!executor) {
    return log::error(log_target, "Error occurred during periodic tick cycle: {}", executor.error().message);
  }
  context.executor = std::move(*executor);
  publish_states(context);
  notify(context, now, true, true);
}

// In the first millisecond of a second: what is due at a full second then leaves in it.
audio_common::Clock::Steady next_due(audio_common::Clock::Steady due, const audio_common::Clock& clock) {
  const auto wall = clock.wall().time_since_epoch() + (due + 1s - clock.steady()) - 1ms;
  return due + 1s - (wall - std::chrono::round<std::chrono::seconds>(wall));
}

}  // namespace

void tick(CuecasterContext& context) {
  if (auto* time = std::get_if<model::VirtualTime>(&context.time_source)) {
    time->virtual_now = time->virtual_now + std::chrono::seconds(time->virtual_seconds_per_real_second);
  }
  const DateTime now = context.now();
  const auto step = now - context.executor.processed_until();
  if (step < 0s || step > largest_step) return jump_to(context, now);

  if (context.executor.is_new_day(now)) {
    context.executor.begin_day(now, context.configuration());
    context.ipc.notify_midnight();
  }
  const bool has_changed = context.executor.process_due_events(now, context.ipc);
  if (has_changed) publish_states(context);
  notify(context, now, now.time.seconds % 30 == 0, has_changed);
}

Task<> tick_every_second(CuecasterContext& context) {
  log::info(log_target, "will send initial state when capabilities received.");
  for (auto due = context.clock.steady();; due = next_due(due, context.clock)) {
    co_await context.clock.sleep_until(due);
    const auto guard = co_await context.mutex.lock();
    tick(context);
  }
}

}  // namespace cuecaster::engine
