#include "trackvault/tk_scheduling/scheduling_link.h"

#include <random>

#include "audio_common/logging.h"
#include "audio_common/race.h"
#include "audio_common/site_settings.h"

namespace trackvault::tk_scheduling {

namespace log = audio_common::log;
using namespace content_store;
using async_mqtt_client::Message;
using async_mqtt_client::MqttClient;
using async_mqtt_client::Qos;

namespace {

constexpr std::string_view log_target = "tk_scheduling::mqtt_connection";

// What the store offers now. The store keeps its side for longer than the link lives.
struct Offer {
  explicit Offer(const audio_common::asio::any_io_executor& executor) : changed(executor) {}
  void set(Capabilities value) {
    capabilities = std::move(value);
    publish();
  }
  void publish() {
    is_published = false;
    changed.notify_one();
  }

  std::optional<Capabilities> capabilities;
  bool is_published = false;
  audio_common::Wakeup changed;
};

// Only the latest offer counts: while one is on its way, any number of changes become one.
Task<> publish_capabilities(MqttClient& client, Offer& offer, std::string topic) {
  for (;;) {
    while (offer.is_published || !offer.capabilities) co_await offer.changed.wait();
    offer.is_published = true;
    const auto published = client.publish(topic, json::pretty(*offer.capabilities), Qos::at_least_once, true);
    co_await published.done();
  }
}

template <class T>
std::expected<SchedulerInput, std::string> read(const std::string& payload) {
  auto record = json::read<T>(std::string_view(payload));
  if (!record) return std::unexpected(record.error().message());
  return std::move(*record);
}

std::expected<SchedulerInput, std::string> parse(const Message& message) {
  if (message.topic.ends_with("trigger")) return read<TriggerMessage>(message.payload);
  if (message.topic.ends_with("state")) return read<SchedulerStates>(message.payload);
  return std::unexpected(fmt::format("invalid topic {}, must end with state or trigger", message.topic));
}

Task<> receive_messages(MqttClient& client, Trackvault& store, std::string topics) {
  // In one request and in this order: a trigger may only make sense in the state that it belongs to.
  const auto request =
      client.subscribe({{topics + "state", Qos::at_least_once}, {topics + "trigger", Qos::at_most_once}});
  const auto subscribed = co_await request.done();
  if (subscribed)
    log::info(log_target, "Subscribed to state and trigger!");
  else
    log::error(log_target, "Failed to subscribe to state and trigger: {}", subscribed.error());
  while (const auto message = co_await client.messages().receive()) {
    auto input = parse(*message);
    if (input)
      store.on_scheduler_trigger(std::move(*input));
    else
      log::warn(log_target, "Failed to parse incoming MQTT packet: {}", input.error());
  }
}

}  // namespace

Task<> run(Trackvault& store, std::string site_settings_file, async_mqtt_client::Connector connector,
           audio_common::Clock& clock) {
  const auto executor = co_await audio_common::asio::this_coro::executor;
  const auto offer = std::make_shared<Offer>(executor);
  store.set_capabilities_sink([offer](Capabilities capabilities) { offer->set(std::move(capabilities)); });

  audio_common::SiteSettingsFile file(std::move(site_settings_file), "tk_scheduling::site_settings_watch", clock);
  const audio_common::SiteSettings site = co_await file.wait_until_readable();
  if (!site.is_leader) {
    log::warn("tk_scheduling",
              "Received site settings, but device is not leader. Deleting configuration and shutting down.");
    co_return co_await store.on_site_deleted();
  }
  const std::string site_id = text(site.site_id);
  store.on_site_id_known(site_id);

  const std::string topics = fmt::format("site/{}/scheduling/trackvault/", site_id);
  MqttClient client(executor, {.client_id = fmt::format("trackvault-{}", std::random_device()() & 0xFFFF),
                               .connector = std::move(connector),
                               .on_reconnected = [offer] { offer->publish(); },
                               .clock = &clock});
  std::vector<Task<>> either;
  either.push_back(file.wait_until_deleted());
  either.push_back(client.run());
  either.push_back(publish_capabilities(client, *offer, topics + "capabilities"));
  either.push_back(receive_messages(client, store, topics));
  const std::size_t ended = co_await audio_common::race(std::move(either));
  if (ended == 0) co_await store.on_site_deleted();
}

}  // namespace trackvault::tk_scheduling
