// What the scheduler says becomes what the players do.
#include "audio_common/logging.h"
#include "trackvault/content_store/trackvault.h"

namespace trackvault::content_store {

namespace log = audio_common::log;

namespace {

constexpr std::string_view log_target = "trackvault::trackvault";
constexpr std::size_t most_pending_triggers = 10;
constexpr std::chrono::seconds patience{6};  // of a trigger whose state hasn't come yet

}  // namespace

void Trackvault::on_scheduler_trigger(SchedulerInput input) {
  if (auto* states = std::get_if<SchedulerStates>(&input)) {
    saved_states_ = std::move(*states);
    execute_states();
  } else {
    execute_trigger(std::get<TriggerMessage>(std::move(input)));
  }
}

void Trackvault::restart_scheduled_states() {
  if (!saved_states_) return;
  log::info(log_target, "Attempting to restart scheduled state if any.");
  execute_states();
}

void Trackvault::execute_states() {
  // The message is complete: a player that it doesn't name has nothing to play any more.
  SchedulerStates states = *saved_states_;
  for (const auto& [id, state] : players_.states()) states.try_emplace(id);
  for (const auto& [id, player_states] : states) {
    const auto done = players_.set_states(id, player_states);
    if (done) continue;
    log::warn(log_target, "Failed to execute set states action: {}. {} {}", done.error().reason, done.error().message,
              json::compact(done.error().extra));
  }

  for (auto& [arrival, trigger] : std::exchange(pending_triggers_, {})) {
    if (clock_.steady() - arrival >= patience) continue;
    if (is_state_active(trigger))
      execute_trigger(std::move(trigger));
    else
      pending_triggers_.emplace_back(arrival, std::move(trigger));
  }
}

void Trackvault::execute_trigger(TriggerMessage message) {
  const auto id = audio_common::parse_uuid(message.action);
  if (!id) {
    log::warn(log_target, "Trigger action with invalid id {} is scheduled! Ignoring.", message.action);
    return;
  }
  const auto action = db_.database.trigger_action(message.action);
  if (!action) {
    log::warn(log_target, "Non-existing trigger action {} is scheduled! Ignoring.", message.action);
    return;
  }
  if (std::holds_alternative<PlayTracklist>(action->action) && !is_state_active(message)) {
    pending_triggers_.emplace_back(clock_.steady(), std::move(message));
    if (pending_triggers_.size() <= most_pending_triggers) return;
    log::warn(log_target, "Too many saved triggers, discarding the oldest.");
    pending_triggers_.pop_front();
    return;
  }
  const SchedulingReason reason{message.schedule_id, message.schedule_entry_id};
  const auto done = players_.handle_trigger(message.instance, {*id, action->action, reason});
  if (!done) log::warn(log_target, "could not execute trigger action: {}", debug_text(done.error()));
}

bool Trackvault::is_state_active(const TriggerMessage& trigger) const {
  if (!saved_states_) return false;
  const auto player = saved_states_->find(trigger.instance);
  if (player == saved_states_->end()) return false;
  // The same id may be written in several ways.
  const auto id = audio_common::parse_uuid(trigger.action);
  return id && std::ranges::any_of(player->second, [&](const auto& state) {
           const auto activity = audio_common::parse_uuid(state.first);
           return activity && *activity == *id;
         });
}

}  // namespace trackvault::content_store
