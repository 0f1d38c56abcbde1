#include "cuecaster/engine/external_broker.h"

#include "audio_common/logging.h"
#include "cuecaster/engine/dispatcher.h"

namespace cuecaster::engine {

namespace log = audio_common::log;
using postwire::Qos;

namespace {

constexpr std::string_view context_target = "cuecaster::cuecaster_context";
constexpr std::string_view task_target = "cuecaster::scheduler_monitor";

struct ConfigurationEvent {
  std::string version;
  std::int64_t timestamp;  // milliseconds since 1970
  std::shared_ptr<const model::SchedulerConf> message;
};
constexpr auto describe(json::As<ConfigurationEvent>) {
  using E = ConfigurationEvent;
  return json::record("ConfigurationEvent", json::closed, json::member("version", &E::version),
                      json::member("timestamp", &E::timestamp), json::member("message", &E::message));
}

std::string site_topic(const CuecasterContext& context, std::string_view suffix) {
  return fmt::format("site/{}/{}", *context.site_id, suffix);
}
std::string api_topic(const CuecasterContext& context) { return site_topic(context, "settings/center-schedule"); }

void log_failure(const std::expected<void, std::string>& result) {
  if (!result) log::error(context_target, "{}", result.error());
}

void report_failure(const CuecasterContext& context, const std::string& topic, const std::string& text) {
  log::warn(task_target, "{}", text);
  if (!context.external_broker.is_connected()) return;
  const json::Value report = json::Object{{"error", text}, {"topic", topic}};
  context.external_broker.publish(site_topic(context, "error/settings"), json::compact(report), Qos::at_most_once,
                                  true);
}

Task<> handle(CuecasterContext& context, postwire::Message message) {
  if (!context.site_id || message.topic != api_topic(context)) {
    log::warn(task_target, "Received external MQTT message on topic ({}) not subscribed to.", message.topic);
    co_return;
  }
  if (!context.configuration().allow_api_calls_over_external_mqtt) {
    log::warn(task_target, "Received external MQTT message on API topic, but API is disabled. Discarding.");
    co_return;
  }
  if (message.payload.empty()) co_return;
  auto request = json::read<model::SetMusicScheduleRequest>(std::string_view(message.payload));
  if (!request) {
    report_failure(context, message.topic, "Received malformed external MQTT message: " + request.error().message());
    co_return;
  }
  ApiRequest call = SetMusicSchedule{std::move(*request)};
  const auto result = co_await dispatch(context, std::move(call));
  if (result) co_return;
  report_failure(context, message.topic, "Failed to handle external MQTT message: " + result.error().message);
}

Task<> handle(CuecasterContext& context, postwire::StatusChanged status) {
  if (!status.activated) {
    log::info(task_target, "External MQTT connection has been deactivated.");
  } else if (!status.connected) {
    log::info(task_target, "External MQTT connection has been activated but is not (yet) connected.");
  } else {
    log::info(task_target, "Reconnected to external MQTT broker.");
    publish_configuration(context);
  }
  co_return;
}

// Another broker may be another owner's: it has to be allowed anew.
Task<> handle(CuecasterContext& context, postwire::ConfigurationChanged) {
  log::info(task_target, "External MQTT client settings changed. Disabling MQTT API.");
  if (!context.configuration().allow_api_calls_over_external_mqtt) co_return;
  auto stored = std::make_shared<model::SchedulerConfigFile>(*context.stored);
  stored->scheduler_config.allow_api_calls_over_external_mqtt = false;
  context.stored = stored;
  unsubscribe_external_api(context);
  const auto saved = co_await save_configuration(stored, context.configuration_file);
  if (!saved) log::error(task_target, "{}", saved.error().message);
}

}  // namespace

void publish_configuration(const CuecasterContext& context) {
  if (!context.site_id || !context.external_broker.is_connected()) return;
  const auto now = std::chrono::floor<std::chrono::milliseconds>(context.clock.wall());
  const ConfigurationEvent event{std::to_string(context.stored->version),
                                 now.time_since_epoch().count(),
                                 {context.stored, &context.stored->scheduler_config}};
  context.external_broker.publish(site_topic(context, "event/scheduler/configuration"), json::compact(event),
                                  Qos::at_most_once, true);
}

void subscribe_external_api(const CuecasterContext& context) {
  if (!context.site_id) return;
  if (!context.configuration().allow_api_calls_over_external_mqtt) {
    log::info(context_target,
              "Not subscribing to external MQTT API since allow_api_calls_over_external_mqtt is set to false.");
    return;
  }
  const std::string topic = api_topic(context);
  log::info(context_target, "Subscribing to external MQTT on topic: {}", topic);
  log_failure(context.external_broker.subscribe(topic, Qos::at_least_once));
}

void unsubscribe_external_api(const CuecasterContext& context) {
  if (!context.site_id) return;
  const std::string topic = api_topic(context);
  log::info(context_target, "Unsubscribing from external MQTT on topic: {}", topic);
  log_failure(context.external_broker.unsubscribe(topic));
}

Task<> external_mqtt_task(CuecasterContext& context, std::shared_ptr<postwire::Events> events, http::Server& server) {
  while (auto event = co_await events->receive()) {
    const auto guard = co_await context.mutex.lock();
    Task<> handled = std::visit([&](auto& e) { return handle(context, std::move(e)); }, *event);
    co_await std::move(handled);
    server.note_use();
  }
}

}  // namespace cuecaster::engine
