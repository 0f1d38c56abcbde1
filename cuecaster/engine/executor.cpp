#include "cuecaster/engine/executor.h"

#include <algorithm>

#include "audio_common/logging.h"
#include "cuecaster/engine/errors.h"
#include "cuecaster/model/errors.h"
#include "cuecaster/model/music_schedule.h"

namespace cuecaster::engine {

using model::EventSource;
using Kind = model::ComputedEvent::Kind;
namespace log = audio_common::log;

namespace {

constexpr std::string_view log_target = "cuecaster::executor";
constexpr std::string_view fallback_player = "fallbackPlayer";
constexpr std::chrono::seconds grace{15};
// Days around today that are looked at for events that reach into it.
constexpr std::chrono::days farthest{31};

bool applies_to(const EventSource& source, std::string_view instance) {
  return std::ranges::any_of(source.apply_to,
                             [&](const auto& target) { return target.schedulable_instance == instance; });
}

bool is_same_entry(const EventSource& a, const EventSource& b) {
  return a.schedule_id == b.schedule_id && a.schedule_entry_id == b.schedule_entry_id;
}

void send_trigger(const EventSource& source, Ipc& ipc) {
  for (const model::ApplyTo& target : source.apply_to) {
    ipc.set_trigger(target.service,
                    {source.action(), target.schedulable_instance, source.schedule_id, source.schedule_entry_id});
  }
}

}  // namespace

std::expected<Executor, ApiError> Executor::rebuild_and_catch_up(const DateTime& now,
                                                                 const model::SchedulerConf& configuration,
                                                                 const Executor* previous) {
  Executor fresh;
  for (const auto& [id, schedule] : configuration.schedules) {
    if (!schedule.enabled) continue;
    for (const model::ApplyTo& target : schedule.apply_to) fresh.states_[target.service][target.schedulable_instance];
  }
  fresh.today_ = now.date;
  fresh.span_ = model::day_span(configuration, farthest);
  fresh.processed_until_ = now;
  fresh.fallback_deadline_ = now + grace;
  fresh.other_source_active_ = previous && previous->other_source_active_;
  // What began on an earlier day may still be on, and what belongs to a later one may already begin today.
  const auto planned = fresh.plan(now.date - fresh.span_.last, now.date - fresh.span_.first, configuration);
  if (!planned) return std::unexpected(planned.error());
  fresh.process(now, nullptr, previous);
  fresh.events_.shrink_to_fit();
  return fresh;
}

std::expected<void, ApiError> Executor::begin_day(const DateTime& now, const model::SchedulerConf& configuration) {
  const Date day = now.date - span_.first;
  auto planned = plan(day, day, configuration);
  if (planned)
    today_ = now.date;
  else
    next_try_ = now + std::chrono::minutes(1);
  return planned;
}

std::expected<void, ApiError> Executor::plan(Date first, Date last, const model::SchedulerConf& configuration) {
  model::ComputeContext context(configuration);
  std::vector<model::ComputedEvent> planned;
  for (Date day = first; day <= last; day = day + std::chrono::days(1)) {
    auto events = context.compute_day_events(day);
    if (!events) return std::unexpected(events.error());
    std::erase_if(*events,
                  [&](const auto& event) { return event.kind == Kind::Trigger && event.time <= processed_until_; });
    if (planned.size() + events->size() > 2 * model::most_events_of_a_day) {
      return std::unexpected(
          model::too_many_events_error(events->front().source->schedule_id, model::most_events_of_a_day));
    }
    model::merge_events(planned, std::move(*events));
  }
  model::merge_events(events_, std::move(planned));
  return {};
}

bool Executor::process(const DateTime& now, Ipc* ipc, const Executor* previous) {
  bool has_changed = false;
  while (!events_.empty() && events_.back().time <= now) {
    const model::ComputedEvent event = std::move(events_.back());
    events_.pop_back();
    if (event.kind == Kind::Trigger) {
      if (ipc) send_trigger(*event.source, *ipc);
      continue;
    }
    has_changed = true;
    if (event.kind == Kind::IntervalStart)
      begin_interval(event.source, previous);
    else
      end_interval(*event.source);
  }
  if (fallback_deadline_ && *fallback_deadline_ < now) {
    fallback_deadline_.reset();
    has_changed |= apply_fallback();
  }
  processed_until_ = now;
  return has_changed;
}

void Executor::begin_interval(const Source& source, const Executor* previous) {
  const bool is_fallback = applies_to(*source, fallback_player);
  std::optional<std::uint64_t> index = source->default_index;
  if (applies_to(*source, model::music_state_id)) {
    activity_index_ = index = source_to_begin_with(*source, previous);
    music_ = source;
    fallback_deadline_ = std::max(fallback_deadline_.value_or(processed_until_), processed_until_ + grace);
  } else if (is_fallback) {
    if (!fallback_deadline_) fallback_deadline_ = processed_until_;
    fallback_ = source;
  }
  if (!index) return;
  if (*index >= source->activity_ids.size()) {
    log::warn(log_target, "Failed to process event: Could not resolve activity id from index");
  } else if (is_fallback) {
    disable(*source);  // only apply_fallback switches it on
  } else {
    enable(*source, *index);
  }
}

// Takes away what this entry had switched on; what another entry has on at the same place stays.
void Executor::end_interval(const EventSource& source) {
  if (music_ && is_same_entry(*music_, source)) {
    music_.reset();
    activity_index_.reset();
  }
  if (fallback_ && is_same_entry(*fallback_, source)) fallback_.reset();
  disable(source);
}

std::optional<std::uint64_t> Executor::source_to_begin_with(const EventSource& music, const Executor* previous) const {
  if (!previous || !previous->music_ || !is_same_entry(*previous->music_, music)) return music.default_index;
  if (!previous->activity_index_) return std::nullopt;
  const auto& before = previous->music_->activity_ids;
  if (*previous->activity_index_ >= before.size()) return music.default_index;
  const auto chosen = std::ranges::find(music.activity_ids, before[*previous->activity_index_]);
  if (chosen == music.activity_ids.end()) return music.default_index;
  return chosen - music.activity_ids.begin();
}

bool Executor::enable(const EventSource& source, std::uint64_t index) {
  const ScheduledBy by{source.schedule_id, source.schedule_entry_id};
  bool has_changed = false;
  for (const model::ApplyTo& target : source.apply_to) {
    auto& activities = states_[target.service][target.schedulable_instance];
    const auto [activity, is_new] = activities.try_emplace(source.activity_ids[index], by);
    has_changed |= is_new || activity->second != by;
    activity->second = by;
  }
  return has_changed;
}

bool Executor::disable(const EventSource& source) {
  const ScheduledBy by{source.schedule_id, source.schedule_entry_id};
  std::size_t count = 0;
  for (const model::ApplyTo& target : source.apply_to) {
    auto& activities = states_[target.service][target.schedulable_instance];
    count += std::erase_if(activities, [&](const auto& activity) { return activity.second == by; });
  }
  return count > 0;
}

bool Executor::apply_fallback() {
  if (!fallback_) return false;
  if (!fallback_->has_action()) {
    log::error(log_target, "Fallback schedule does not have a valid default activity id.");
    return false;
  }
  const bool is_needed = !other_source_active_ && !fallback_deadline_ && activity_index_;
  return is_needed ? enable(*fallback_, *fallback_->default_index) : disable(*fallback_);
}

std::expected<bool, ApiError> Executor::set_active_source_index(std::optional<std::uint64_t> index) {
  if (!music_) return std::unexpected(no_ongoing_interval_error());
  const std::uint64_t count = music_->activity_ids.size();
  if (index && *index >= count) {
    const auto value = static_cast<std::int64_t>(std::min<std::uint64_t>(*index, INT64_MAX));
    return std::unexpected(audio_common::integer_out_of_range_error(
        "activityIndex", value, 0, static_cast<std::int64_t>(std::max<std::uint64_t>(count, 1)) - 1));
  }
  if (index && index == activity_index_) return false;
  disable(*music_);
  activity_index_ = index;
  if (index) enable(*music_, *index);
  fallback_deadline_ = index ? processed_until_ + grace : processed_until_;
  return true;
}

bool Executor::set_other_source_active(bool active) {
  other_source_active_ = active;
  return apply_fallback();
}

model::OngoingState Executor::current_state(const model::CapabilitiesByService& capabilities) const {
  model::OngoingState state;
  state.activity_index = activity_index_;
  if (!music_) return state;
  state.schedule_id = music_->schedule_id;
  state.schedule_entry_id = music_->schedule_entry_id;
  for (const std::string& id : music_->activity_ids)
    state.activities.push_back(model::describe_activity(id, capabilities));
  return state;
}

}  // namespace cuecaster::engine
