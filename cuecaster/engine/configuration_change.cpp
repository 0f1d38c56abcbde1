#include "cuecaster/engine/configuration_change.h"

#include <algorithm>

#include "audio_common/local_time.h"
#include "audio_common/logging.h"
#include "audio_common/uuid.h"
#include "cuecaster/engine/compute_events.h"
#include "cuecaster/engine/errors.h"
#include "cuecaster/engine/external_broker.h"
#include "cuecaster/model/validation.h"
#include "json/pointer.h"

namespace cuecaster::engine {

namespace log = audio_common::log;
using model::ApplyTo;
using model::Schedule;
using model::SchedulerConf;

namespace {

constexpr std::string_view context_target = "cuecaster::cuecaster_context";

constexpr const char* fallback_schedule = "fallbackSchedule";
constexpr std::string_view placeholder_name = "fallbackPlaceholder";
constexpr const char* placeholder_owner = "ZOADezu";
constexpr const char* all_schedules = "/schedules";

bool applies_to_main_music_player(const Schedule& schedule) {
  return std::ranges::any_of(
      schedule.apply_to, [](const ApplyTo& target) { return target.schedulable_instance == model::main_music_player; });
}

// The schedule whose music the fallback player stands in for.
std::string schedule_to_fall_back_from(SchedulerConf& configuration) {
  auto& schedules = configuration.schedules;
  auto found = std::ranges::find_if(
      schedules, [](const auto& s) { return s.second.enabled && applies_to_main_music_player(s.second); });
  if (found != schedules.end()) return found->first;
  found = std::ranges::find_if(schedules, [](const auto& s) { return s.second.nice_name == placeholder_name; });
  if (found != schedules.end()) return found->first;
  const std::string id = text(audio_common::random_uuid());
  schedules[id] = {.nice_name = std::string(placeholder_name), .owner = placeholder_owner};
  return id;
}

void link_fallback(SchedulerConf& configuration) {
  if (!configuration.schedules.contains(fallback_schedule)) return;
  const std::string target = schedule_to_fall_back_from(configuration);
  auto& entries = configuration.schedules[fallback_schedule].entries;
  auto* relative = entries.empty() ? nullptr : std::get_if<model::RelativeEvents>(&entries.begin()->second.events);
  if (relative)
    relative->relative_to = target;
  else
    log::error("cuecaster::cloud_api", "Found fallback schedule that is not relative.");
}

// With what was on at a place that no schedule serves any more as an empty place: its service has to hear of it.
ServiceStates with_vacated(ServiceStates states, const ServiceStates& before) {
  for (const auto& [service, instances] : before)
    for (const auto& [instance, activities] : instances) states[service][instance];
  return states;
}

struct Events {
  http::Outgoing::Text piece;  // null where they are left out
  std::size_t size;
};

// What the clients are subscribed to, each query once. A calendar may have grown since they subscribed: what is far too
// much is left out, like what fails. Who has most comes last, so that the others get theirs.
std::map<ComputeQuery, Events> compute_subscriptions(CuecasterContext& context) {
  std::vector<WebSocketClient*> clients;
  for (auto& [number, client] : context.clients) clients.push_back(&client);
  std::ranges::stable_sort(clients, {}, [](const auto* client) { return size_of_subscriptions(*client); });

  std::map<ComputeQuery, Events> all;
  std::size_t room = most_computed;
  for (WebSocketClient* const client : clients) {
    for (auto& [query, last_size] : client->subscriptions) {
      const auto [found, is_new] = all.try_emplace(query, nullptr, last_size);
      auto& [piece, size] = found->second;
      if (is_new && room > 0) {
        const auto events = compute_subscription_notification(context, query, false);
        if (events) piece = build_piece(*events, Place::Between);
        size = std::max(piece ? piece->size() : 0, least_subscribed);
        if (size > room) {
          log::error(context_target, "The subscriptions have too many events. Not all are sent.");
          piece.reset();
        }
        room -= std::min(size, room);
      }
      last_size = size;
    }
  }
  return all;
}

void tell_clients(CuecasterContext& context, const std::string& pointer) {
  if (context.clients.empty()) return;
  json::Value whole = json::value(context.configuration());
  json::Value* changed = json::find(whole, pointer);
  const auto value = std::make_shared<const json::Value>(changed ? std::move(*changed) : json::Value());
  const auto configuration = build_piece({"configuration" + pointer, value}, Place::First);
  const auto state = build_piece({ongoing_state_path, context.ongoing_state()}, Place::Last);
  const auto events = compute_subscriptions(context);
  for (const auto& [number, client] : context.clients) {
    http::Outgoing::Pieces message{configuration};
    for (const auto& [query, size] : client.subscriptions)
      if (const auto& piece = events.at(query).piece) message.push_back(piece);
    message.push_back(state);
    send(*client.sender, std::move(message));
  }
}

}  // namespace

std::expected<ConfigurationChange, ApiError> set_music_schedule(const SchedulerConf& configuration,
                                                                const model::SetMusicScheduleRequest& request) {
  ConfigurationChange change{all_schedules, configuration};
  auto& schedules = change.configuration.schedules;
  change.configuration.cloud_schedules_sequence_number = request.sequence_number;

  const auto& music = request.music_schedule;
  const auto replaced = music ? schedules.find(music->id) : schedules.end();
  const bool was_enabled = replaced != schedules.end() && replaced->second.enabled;
  std::erase_if(schedules, [](const auto& schedule) {
    return schedule.second.owner == model::center_owner && applies_to_main_music_player(schedule.second);
  });
  if (music) {
    auto schedule = model::schedule_from(*music, music->enabled.value_or(was_enabled));
    if (!schedule) return std::unexpected(schedule.error());
    if (music->enabled == true) {
      for (auto& [id, other] : schedules)
        if (applies_to_main_music_player(other)) other.enabled = false;
    }
    schedules[music->id] = std::move(*schedule);
  }
  link_fallback(change.configuration);
  return change;
}

std::expected<ConfigurationChange, ApiError> enable_schedule_of_type(const SchedulerConf& configuration,
                                                                     const std::string& schedule_id) {
  const auto schedule = configuration.schedules.find(schedule_id);
  if (schedule == configuration.schedules.end()) {
    return std::unexpected(audio_common::resource_id_not_found_error(schedule_id, "schedule"));
  }
  const auto& targets = schedule->second.apply_to;
  const auto is_content = [](const ApplyTo& target) { return target.service == model::content_service; };
  if (std::ranges::count_if(targets, is_content) != 1) {
    return std::unexpected(failed_to_determine_unique_apply_to_instance_error(schedule_id));
  }
  const ApplyTo player = *std::ranges::find_if(targets, is_content);
  ConfigurationChange change{all_schedules, configuration};
  for (auto& [id, other] : change.configuration.schedules)
    if (other.apply_to.contains(player)) other.enabled = id == schedule_id;
  return change;
}

Task<std::expected<void, ApiError>> apply_configuration(CuecasterContext& context, ConfigurationChange change) {
  if (const auto valid = model::validate(change.configuration); !valid) co_return std::unexpected(valid.error());
  auto executor = Executor::rebuild_and_catch_up(context.executor.processed_until(), change.configuration,
                                                 Executor::OverfullDay::Refuse, &context.executor);
  if (!executor) co_return std::unexpected(executor.error());
  const auto stored = std::make_shared<const model::SchedulerConfigFile>(
      model::SchedulerConfigFile{context.stored->version, std::move(change.configuration)});
  const auto saved = co_await save_configuration(stored, context.configuration_file);
  if (!saved) co_return std::unexpected(saved.error());

  // From here on nothing can fail it, and nothing waits.
  const bool was_allowed = context.configuration().allow_api_calls_over_external_mqtt;
  context.stored = stored;
  publish_configuration(context);
  const Executor before = std::exchange(context.executor, std::move(*executor));
  send_state_to_services(context.capabilities, context.ipc, with_vacated(context.executor.states(), before.states()));
  write_agenda(context.configuration(), audio_common::local_now(context.clock).date);
  const bool is_allowed = context.configuration().allow_api_calls_over_external_mqtt;
  if (is_allowed != was_allowed) {
    log::info(context_target, "allow_api_calls_over_external_mqtt changed to {}", is_allowed);
    if (is_allowed)
      subscribe_external_api(context);
    else
      unsubscribe_external_api(context);
  }
  tell_clients(context, change.pointer);
  context.ipc.set_active_source_index(context.executor.active_source_index());
  co_return std::expected<void, ApiError>();
}

}  // namespace cuecaster::engine
