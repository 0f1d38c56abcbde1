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

ScheduledBy entry_of(const EventSource& source) { return {source.schedule_id, source.schedule_entry_id}; }

void send_trigger(const EventSource& source, Ipc& ipc) {
  for (const model::ApplyTo& target : source.apply_to) {
    ipc.set_trigger(target.service,
                    {source.action(), target.schedulable_instance, source.schedule_id, source.schedule_entry_id});
  }
}

}  // namespace

std::expected<Executor, ApiError> Executor::rebuild_and_catch_up(const DateTime& now,
                                                                 const model::SchedulerConf& configuration,
                                                                 OverfullDay overfull, const Executor* previous) {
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
  fresh.begun_ = previous ? previous->begun_ : 0;
  // What began on an earlier day may still be on, and what belongs to a later one may already begin today.
  model::ComputeContext context(configuration);
  for (Date day = now.date - fresh.span_.last; day <= now.date - fresh.span_.first; day = day + std::chrono::days(1)) {
    const auto planned = fresh.plan(day, context);
    if (planned) continue;
    const bool is_lost = !previous || previous->carries_out(day);
    if ((overfull == OverfullDay::Refuse && is_lost) || planned.error().reason != model::too_many_events) {
      return std::unexpected(planned.error());
    }
    fresh.leave_out(day, planned.error());
  }
  fresh.process(now, nullptr, previous);
  if (previous && fresh.active_source() == previous->active_source()) fresh.go_on_with_fallback_of(*previous);
  if (previous) fresh.update_states(previous->states_);
  fresh.events_.shrink_to_fit();
  return fresh;
}

void Executor::begin_day(const DateTime& now, const model::SchedulerConf& configuration) {
  today_ = now.date;
  const Date day = today_ - span_.first;
  model::ComputeContext context(configuration);
  if (const auto planned = plan(day, context); !planned) leave_out(day, planned.error());
}

void Executor::leave_out(Date day, const ApiError& reason) {
  left_out_.insert(day);
  log::error(log_target, "Nothing of {} is carried out: {}", text(day), reason.message);
}

bool Executor::carries_out(Date day) const {
  return day >= today_ - span_.last && day <= today_ - span_.first && !left_out_.contains(day);
}

std::expected<void, ApiError> Executor::plan(Date day, model::ComputeContext& context) {
  auto events = context.compute_day_events(day);
  if (!events) return std::unexpected(events.error());
  std::erase_if(*events,
                [&](const auto& event) { return event.kind == Kind::Trigger && event.time <= processed_until_; });
  if (!events->empty() && events_.size() + events->size() > 2 * model::most_events_of_a_day) {
    return std::unexpected(
        model::too_many_events_error(events->front().source->schedule_id, model::most_events_of_a_day));
  }
  model::merge_events(events_, std::move(*events));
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
  if (has_changed) update_states(states_);
  processed_until_ = now;
  return has_changed;
}

void Executor::begin_interval(const Source& source, const Executor* previous) {
  const ScheduledBy by = entry_of(*source);
  Ongoing& entry = ongoing_[by];
  entry.source = source;
  entry.index = source->default_index;
  entry.is_music = applies_to(*source, model::music_state_id);
  entry.is_fallback = applies_to(*source, fallback_player);
  entry.number = ++begun_;
  ++entry.intervals;
  if (entry.is_music) {
    if (previous) entry.index = previous->source_to_go_on_with(*source);
    fallback_deadline_ = std::max(fallback_deadline_.value_or(processed_until_), processed_until_ + grace);
  } else if (entry.is_fallback) {
    entry.index.reset();  // only apply_fallback switches it on
    if (!fallback_deadline_) fallback_deadline_ = processed_until_;
  }
  if (entry.index && !entry.activity()) {
    log::warn(log_target, "Failed to process event: Could not resolve activity id from index");
  }
}

void Executor::end_interval(const EventSource& source) {
  const auto entry = ongoing_.find(entry_of(source));
  if (entry != ongoing_.end() && --entry->second.intervals == 0) ongoing_.erase(entry);
}

// The source that was chosen while the same entry was on, if the entry still has it.
std::optional<std::uint64_t> Executor::source_to_go_on_with(const EventSource& music) const {
  const auto before = ongoing_.find(entry_of(music));
  if (before == ongoing_.end()) return music.default_index;
  if (!before->second.index) return std::nullopt;
  const auto& ids = music.activity_ids;
  const auto found = std::find(ids.begin(), ids.end(), before->second.activity());
  if (found == ids.end()) return music.default_index;
  return found - ids.begin();
}

// The source keeps what is left of its time to play. Without any, the need for the fallback stands as it did.
void Executor::go_on_with_fallback_of(const Executor& previous) {
  if (!previous.fallback_deadline_) {
    fallback_deadline_.reset();
    apply_fallback();
    return;
  }
  fallback_deadline_ = processed_until_ + (*previous.fallback_deadline_ - previous.processed_until_);
  for (auto& [by, entry] : ongoing_) {
    if (!entry.is_fallback || entry.is_music) continue;
    const auto before = previous.ongoing_.find(by);
    if (before != previous.ongoing_.end() && before->second.index) entry.index = entry.source->default_index;
  }
}

const Executor::Ongoing* Executor::music() const {
  const Ongoing* latest = nullptr;
  for (const auto& [by, entry] : ongoing_)
    if (entry.is_music && (!latest || entry.number > latest->number)) latest = &entry;
  return latest;
}

std::optional<std::uint64_t> Executor::active_source_index() const {
  const Ongoing* entry = music();
  return entry ? entry->index : std::nullopt;
}

std::optional<std::string_view> Executor::active_source() const {
  const Ongoing* entry = music();
  return entry ? entry->activity() : std::nullopt;
}

std::optional<std::string_view> Executor::Ongoing::activity() const {
  if (!index || *index >= source->activity_ids.size()) return std::nullopt;
  return source->activity_ids[*index];
}

bool Executor::apply_fallback() {
  const bool is_needed = !other_source_active_ && !fallback_deadline_ && active_source_index();
  bool has_changed = false;
  for (auto& [by, entry] : ongoing_) {
    if (!entry.is_fallback || entry.is_music) continue;
    if (!entry.source->has_action()) {
      log::error(log_target, "Fallback schedule does not have a valid default activity id.");
      continue;
    }
    const auto index = is_needed ? entry.source->default_index : std::nullopt;
    has_changed |= std::exchange(entry.index, index) != index;
  }
  return has_changed;
}

// What several entries have on at one place is on until the last of them ends. It keeps its order as long, also when
// the calendar changes: its player doesn't begin it anew either.
void Executor::update_states(ServiceStates before) {
  for (auto& [service, instances] : states_)
    for (auto& [instance, activities] : instances) activities.clear();
  std::vector<const Ongoing*> entries;
  for (const auto& [by, entry] : ongoing_)
    if (entry.activity() && !(entry.is_music && entry.is_fallback)) entries.push_back(&entry);
  std::ranges::sort(entries, {}, &Ongoing::number);
  for (const Ongoing* entry : entries) {
    const std::string activity(*entry->activity());
    const ScheduledBy by = entry_of(*entry->source);
    for (const model::ApplyTo& target : entry->source->apply_to) {
      const auto& were_on = before[target.service][target.schedulable_instance];
      const auto same = were_on.find(activity);
      const std::uint64_t order = same == were_on.end() ? ++begun_ : same->second.order;
      auto& are_on = states_[target.service][target.schedulable_instance];
      are_on.try_emplace(activity, OngoingBy{by, order}).first->second.entry = by;
    }
  }
}

std::expected<bool, ApiError> Executor::set_active_source_index(std::optional<std::uint64_t> index) {
  const Ongoing* ongoing = music();
  if (!ongoing) return std::unexpected(no_ongoing_interval_error());
  const std::uint64_t count = ongoing->source->activity_ids.size();
  if (index && *index >= count) {
    const auto value = static_cast<std::int64_t>(std::min<std::uint64_t>(*index, INT64_MAX));
    return std::unexpected(audio_common::integer_out_of_range_error(
        "activityIndex", value, 0, static_cast<std::int64_t>(std::max<std::uint64_t>(count, 1)) - 1));
  }
  if (index && index == ongoing->index) return false;
  ongoing_.at(entry_of(*ongoing->source)).index = index;
  fallback_deadline_ = index ? processed_until_ + grace : processed_until_;
  update_states(states_);
  return true;
}

bool Executor::set_other_source_active(bool active) {
  other_source_active_ = active;
  const bool has_changed = apply_fallback();
  if (has_changed) update_states(states_);
  return has_changed;
}

model::OngoingState Executor::current_state(const model::CapabilitiesByService& capabilities) const {
  model::OngoingState state;
  const Ongoing* ongoing = music();
  if (!ongoing) return state;
  state.activity_index = ongoing->index;
  state.schedule_id = ongoing->source->schedule_id;
  state.schedule_entry_id = ongoing->source->schedule_entry_id;
  for (const std::string& id : ongoing->source->activity_ids)
    state.activities.push_back(model::describe_activity(id, capabilities));
  return state;
}

}  // namespace cuecaster::engine
