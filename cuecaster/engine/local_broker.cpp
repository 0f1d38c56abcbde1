#include "cuecaster/engine/local_broker.h"

#include "audio_common/logging.h"
#include "audio_common/race.h"
#include "cuecaster/model/music_schedule.h"

namespace cuecaster::engine {

namespace log = audio_common::log;
using async_mqtt_client::Qos;

namespace {

constexpr std::string_view log_target = "cuecaster::mqtt_connection";
constexpr std::string_view channel_button = "zevaChannelButton";
const std::string active_sources = fmt::format("{}/activeSources", model::music_state_id);

}  // namespace

LocalBroker::LocalBroker(const audio_common::asio::any_io_executor& loop, CuecasterContext& context,
                         std::uint16_t id_suffix, async_mqtt_client::Connector connector)
    : context_(context),
      prefix_(fmt::format("site/{}/scheduling/", *context.site_id)),
      client_(loop, {.client_id = fmt::format("cuecaster-{}", id_suffix),
                     .connector = std::move(connector),
                     // The broker may have lost the states that it keeps for services to come.
                     .on_reconnected = [this] { publish_states(context_); },
                     .clock = &context.clock}) {}

Task<> LocalBroker::run() {
  std::vector<Task<>> tasks;
  tasks.push_back(client_.run());
  tasks.push_back(exchange());
  co_await audio_common::race(std::move(tasks));
}

Task<> LocalBroker::exchange() {
  const auto subscribed = client_.subscribe({{prefix_ + "+/capabilities", Qos::at_least_once},
                                             {fmt::format("{}{}", prefix_, channel_button), Qos::exactly_once},
                                             {prefix_ + active_sources, Qos::at_least_once}});
  const auto granted = co_await subscribed.done();
  if (!granted) log::error(log_target, "{}", granted.error());
  log::info(log_target,
            "Subscribed to capabilities! Starting cap recv loop & notification send loop asynchronously and "
            "concurrently.");
  std::vector<Task<>> loops;
  loops.push_back(send_notifications());
  loops.push_back(receive_messages());
  co_await audio_common::race(std::move(loops));
}

Task<> LocalBroker::send_notifications() {
  while (const auto message = co_await context_.ipc.queue().receive()) {
    client_.publish(prefix_ + message->topic, message->payload, message->qos, message->retain);
  }
}

Task<> LocalBroker::receive_messages() {
  while (const auto message = co_await client_.messages().receive()) {
    const auto guard = co_await context_.mutex.lock();
    receive(*message);
  }
}

void LocalBroker::receive(const async_mqtt_client::Message& message) {
  const std::string_view topic = message.topic;
  if (!topic.starts_with(prefix_)) return log::error(log_target, "Unparsable topic: {}", topic);
  const std::string_view name = topic.substr(prefix_.size());
  if (name == channel_button) return receive_channel_button(message.payload);
  if (name == active_sources) return receive_active_sources(message.payload);
  receive_capabilities(std::string(name.substr(0, name.find('/'))), message.payload);
}

void LocalBroker::receive_capabilities(const std::string& service, std::string_view payload) {
  auto capabilities = json::read<model::Capabilities>(payload);
  if (!capabilities) {
    return log::error(log_target, "Failed to parse capabilities data: {}", capabilities.error().message());
  }
  context_.capabilities[service] = std::move(*capabilities);
  if (!context_.clients.empty()) {
    send_to_all(context_.clients,
                build_batch({{"capabilities", context_.capabilities}, {ongoing_state_path, context_.ongoing_state()}}));
  }
  // The broker may keep a state of the service for which nothing is scheduled any more.
  if (!context_.executor.states().contains(service)) context_.ipc.set_state(service, {});
  publish_states(context_);
}

void LocalBroker::receive_channel_button(std::string_view payload) {
  const auto pressed = json::read<model::IncomingMusicIndex>(payload);
  if (!pressed) {
    return log::error(log_target, "Could not parse incoming music index message: {}", pressed.error().message());
  }
  // The button of the source that is on switches it off.
  std::optional<std::uint64_t> index = pressed->activity_index;
  if (index == context_.executor.active_source_index()) index.reset();
  if (index && *index >= context_.ongoing_state().activities.size()) return;
  const auto chosen = set_active_source_index(context_, index);
  if (chosen) return notify_ongoing_state(context_);
  if (chosen.error().reason == "NoOngoingInterval") return;
  log::error("cuecaster::scheduler_monitor", "Failed to update current music index: {}",
             audio_common::debug_text(chosen.error()));
}

void LocalBroker::receive_active_sources(std::string_view payload) {
  const auto sources = json::read<std::vector<std::string>>(payload);
  if (!sources) {
    return log::error(log_target, "Could not parse incoming active sources message: {}", sources.error().message());
  }
  const bool other_is_active = !sources->empty() && !sources->front().starts_with("fallbackPlayer");
  if (context_.executor.set_other_source_active(other_is_active)) publish_states(context_);
}

}  // namespace cuecaster::engine
