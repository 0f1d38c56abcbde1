#include "cuecaster/engine/dispatcher.h"

#include "audio_common/local_time.h"
#include "audio_common/logging.h"
#include "audio_common/options.h"
#include "base/text.h"
#include "cuecaster/engine/compute_events.h"
#include "cuecaster/engine/configuration_change.h"
#include "cuecaster/engine/errors.h"
#include "json/merge.h"
#include "json/pointer.h"

namespace cuecaster::engine {

namespace log = audio_common::log;

namespace {

// Goes down the pointer and inserts an empty object where an object lacks the member. Stops at what is no object.
void create_missing_objects(json::Value& root, std::string_view pointer) {
  json::Value* value = &root;
  for (const std::string& name : json::pointer_segments(pointer).value_or(std::vector<std::string>())) {
    json::Object* const object = value->object();
    if (!object) return;
    if (!object->contains(name)) object->set(name, json::Object());
    value = object->find(name);
  }
}

// The pointer to the value around what this one names, and the name in it; empty for the root.
struct Place {
  std::string_view parent;
  std::string name;
};
std::optional<Place> place_of(std::string_view pointer) {
  const std::size_t slash = pointer.rfind('/');
  if (slash == pointer.npos) return std::nullopt;
  return Place{pointer.substr(0, slash), json::pointer_segments(pointer.substr(slash))->front()};
}

constexpr std::string_view log_target = "cuecaster::scheduler_monitor";

// What a request comes to: a reply, or a change that still has to be applied.
using Outcome = std::expected<std::variant<json::Value, ConfigurationChange>, ApiError>;

json::Value status(std::string_view text) { return json::Object{{"status", text}}; }
std::unexpected<ApiError> missing(std::string_view pointer) {
  return std::unexpected(audio_common::json_pointer_does_not_exist_error(pointer));
}

Outcome changed(std::string pointer, const json::Value& whole) {
  auto configuration = json::read<model::SchedulerConf>(whole);
  if (!configuration) return std::unexpected(audio_common::parse_error(configuration.error()));
  return ConfigurationChange{std::move(pointer), std::move(*configuration)};
}

class Requests {
 public:
  explicit Requests(CuecasterContext& context) : context_(context) {}

  Outcome operator()(SetConfiguration& request) const {
    return change_at(std::move(request.pointer), [&](json::Value& value) { value = std::move(request.body); });
  }
  Outcome operator()(MergeConfiguration& request) const {
    return change_at(std::move(request.pointer), [&](json::Value& value) { json::merge(value, request.body); });
  }

  Outcome operator()(const GetConfiguration& request) const {
    json::Value whole = json::value(context_.configuration());
    json::Value* value = json::find(whole, request.pointer);
    if (!value) return missing(request.pointer);
    return std::move(*value);
  }

  Outcome operator()(RemoveConfiguration& request) const {
    json::Value whole = json::value(context_.configuration());
    const auto place = place_of(request.pointer);
    if (!place) return std::unexpected(audio_common::syntactically_invalid_json_pointer_error());
    json::Value* parent = json::find(whole, place->parent);
    if (!parent || !parent->object()) return missing(request.pointer);
    if (!parent->object()->erase(place->name)) return status("ok");
    return changed(std::move(request.pointer), whole);
  }

  // The events go out before the reply.
  Outcome operator()(SubscribeComputeEvents& request) const {
    WebSocketClient& client = context_.clients.at(request.client_number);
    if (client.subscriptions.contains(request.query)) return std::unexpected(audio_common::already_subscribed_error());
    const auto events = compute_subscription_notification(context_, request.query, true);
    if (!events) return std::unexpected(events.error());
    const auto text = std::make_shared<const std::string>(build_notification(*events));
    const std::size_t size = std::max(text->size(), least_subscribed), before = size_of_subscriptions(context_.clients);
    const auto added = client.subscriptions.emplace(std::move(request.query), size).first;
    const std::size_t all = size_of_subscriptions(context_.clients);
    // A change computes nothing more for what another client has already.
    const std::size_t most = all > before ? always_subscribed : most_subscribed;
    if (all > most_subscribed && size_of_subscriptions(client) > most) {
      client.subscriptions.erase(added);
      return std::unexpected(too_many_subscriptions_error());
    }
    send(*client.sender, {text});
    return status("subscribed");
  }
  Outcome operator()(const UnsubscribeComputeEvents& request) const {
    WebSocketClient& client = context_.clients.at(request.client_number);
    if (client.subscriptions.erase(request.query) == 0) return std::unexpected(audio_common::not_subscribed_error());
    log::info(log_target, "Client unsubscribed.");
    return status("unsubscribed");
  }

  Outcome operator()(const ComputeEvents& request) const {
    const Date today = audio_common::local_now(context_.clock).date;
    const auto events = compute_events(context_.configuration(), today, request.query, true);
    if (!events) return std::unexpected(events.error());
    return json::value(*events);
  }

  Outcome operator()(const SetTimeSource& request) const {
    context_.time_source = request.source;
    return status("ok");
  }
  Outcome operator()(const GetTimeSource&) const { return json::value(context_.time_source); }
  Outcome operator()(const GetCapabilities&) const { return json::value(context_.capabilities); }

  Outcome operator()(const SetMusicSchedule& request) const {
    const std::uint32_t number = request.request.sequence_number;
    if (number == context_.configuration().cloud_schedules_sequence_number) {
      log::warn("cuecaster::cloud_api", "Received a duplicated sequence number {}", number);
      return status("ok");
    }
    return set_music_schedule(context_.configuration(), request.request);
  }
  Outcome operator()(const EnableScheduleOfType& request) const {
    return enable_schedule_of_type(context_.configuration(), request.schedule_id);
  }

  Outcome operator()(const MergeOngoingState& request) const {
    if (request.state_id != model::music_state_id) return bad_state("change", request.state_id);
    const auto update = json::read<model::StateUpdate>(request.body);
    if (!update) return std::unexpected(audio_common::parse_error(update.error()));
    const auto chosen = set_active_source_index(context_, update->activity_index);
    if (!chosen) return std::unexpected(chosen.error());
    notify_ongoing_state(context_);
    return status("ok");
  }
  Outcome operator()(const GetOngoingState& request) const {
    json::Value state = json::value(context_.ongoing_state());
    if (request.state_id.empty()) return json::Object{{std::string(model::music_state_id), std::move(state)}};
    if (request.state_id != model::music_state_id) return bad_state("request", request.state_id);
    return state;
  }

 private:
  template <class Change>
  Outcome change_at(std::string pointer, Change change) const {
    json::Value whole = json::value(context_.configuration());
    create_missing_objects(whole, pointer);
    json::Value* value = json::find(whole, pointer);
    if (!value) return missing(pointer);
    change(*value);
    return changed(std::move(pointer), whole);
  }

  static std::unexpected<ApiError> bad_state(std::string_view what, const std::string& id) {
    log::warn(log_target, "Received music state {} on bad path: {}", what, id);
    return std::unexpected(audio_common::unknown_resource_type_error(id));
  }

  CuecasterContext& context_;
};

}  // namespace

std::expected<ApiRequest, ApiError> request_of(std::uint32_t client_number, http::JsonRpc call) {
  const std::string_view path = call.params.path, method = call.method;
  const auto segments = base::split(path, '/');
  if (path == "capabilities" && method == "get") return GetCapabilities{};
  if (segments.size() == 3 && path.starts_with("state/ongoing/") && method == "merge") {
    return MergeOngoingState{std::string(segments[2]), std::move(call.params.body)};
  }
  if (segments.size() == 8 && path.starts_with("compute/schedules/") && segments[3] == "date" &&
      segments[5] == "days" && segments[7] == "events") {
    const auto days = audio_common::parse_number(segments[6], UINT32_MAX);
    if (!days) return std::unexpected(audio_common::path_parameter_parse_error("number_of_days_str", "integer"));
    ComputeQuery query{std::string(segments[2]), std::string(segments[4]), static_cast<std::uint32_t>(*days)};
    if (method == "get") return ComputeEvents{std::move(query)};
    if (method == "subscribe") return SubscribeComputeEvents{std::move(query), client_number};
    if (method == "unsubscribe") return UnsubscribeComputeEvents{std::move(query), client_number};
    return std::unexpected(audio_common::unsupported_method_error(path, method));
  }

  std::string pointer(path.substr(segments[0].size()));
  if (pointer == "/") pointer.clear();
  if (segments[0] == "configuration") {
    if (method == "set") return SetConfiguration{std::move(pointer), std::move(call.params.body)};
    if (method == "merge") return MergeConfiguration{std::move(pointer), std::move(call.params.body)};
    if (method == "get") return GetConfiguration{std::move(pointer)};
    if (method == "remove") return RemoveConfiguration{std::move(pointer)};
  }
  return std::unexpected(audio_common::unsupported_method_error(pointer, method));
}

Task<ApiResult> dispatch(CuecasterContext& context, ApiRequest request) {
  Outcome outcome = std::visit(Requests(context), request);
  if (!outcome) co_return std::unexpected(std::move(outcome.error()));
  if (auto* reply = std::get_if<json::Value>(&*outcome)) co_return std::move(*reply);
  const auto applied = co_await apply_configuration(context, std::move(std::get<ConfigurationChange>(*outcome)));
  if (!applied) co_return std::unexpected(applied.error());
  co_return status("ok");
}

}  // namespace cuecaster::engine
