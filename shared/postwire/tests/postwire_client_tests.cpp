// The binding over the library that stands in for the device's, with a real broker.
#include <gmock/gmock.h>

#include "async_mqtt_client/mqtt_client.h"
#include "async_mqtt_client/tests/mosquitto.h"
#include "audio_common/tests/support.h"
#include "postwire/postwire_client.h"

namespace postwire {
namespace {

using audio_common::Task;
using testing::HasSubstr;

std::string text(const PostWireEvent& event) {
  if (const auto* message = std::get_if<Message>(&event)) return message->topic + "=" + message->payload;
  const auto* status = std::get_if<StatusChanged>(&event);
  return status ? fmt::format("activated {}, connected {}", status->activated, status->connected) : "configuration";
}

class ExternalBroker : public testing::Test {
 protected:
  void SetUp() override { ::setenv("POSTWIRE_BROKER_FILE", (files_ / "settings/broker").c_str(), 1); }
  void play(const std::function<Task<>()>& script) { audio_common::run(io_, script()); }
  void activate() {
    std::filesystem::create_directories(files_ / "settings");
    audio_common::write_text(files_ / "settings/new", broker_.socket() + "\n");
    std::filesystem::rename(files_ / "settings/new", files_ / "settings/broker");
  }
  Task<std::string> next() { co_return text(*co_await events_->receive()); }

  async_mqtt_client::Mosquitto broker_;
  audio_common::TemporaryDirectory files_;
  audio_common::asio::io_context io_{1};
  std::shared_ptr<Events> events_ = std::make_shared<Events>(io_.get_executor(), 100);
};

TEST_F(ExternalBroker, IsFollowedThroughItsSettingsAndRestarts) {
  play([&]() -> Task<> {
    auto created = co_await PostWireClient::create(events_);
    const PostWireClient link = *created;
    EXPECT_FALSE(link.is_connected());
    EXPECT_TRUE(link.subscribe("site/1/+", Qos::exactly_once));
    EXPECT_THAT(link.subscribe("a/#/b", Qos::at_most_once).error(),
                HasSubstr("Failed to subscribe to external MQTT messages on topic a/#/b (1): "));
    activate();
    EXPECT_EQ(co_await next(), "configuration");
    while (co_await next() != "activated true, connected true") continue;
    EXPECT_TRUE(link.is_connected());
    link.publish("site/1/a", "1", Qos::at_least_once, false);
    EXPECT_EQ(co_await next(), "site/1/a=1");

    broker_.stop();
    EXPECT_EQ(co_await next(), "activated true, connected false");
    link.publish("site/1/a", "lost", Qos::at_least_once, false);
    broker_.start();
    EXPECT_EQ(co_await next(), "activated true, connected true");
    link.publish("site/1/b", "2", Qos::exactly_once, false);
    EXPECT_EQ(co_await next(), "site/1/b=2");
    EXPECT_TRUE(link.unsubscribe("site/1/+"));

    std::filesystem::remove(files_ / "settings/broker");
    EXPECT_EQ(co_await next(), "configuration");
    EXPECT_EQ(co_await next(), "activated false, connected false");
  });
}

TEST_F(ExternalBroker, GetsAnErrorInPlaceOfAPayloadThatIsTooLong) {
  activate();
  play([&]() -> Task<> {
    auto created = co_await PostWireClient::create(events_);
    const PostWireClient link = *created;
    EXPECT_TRUE(link.subscribe("t", Qos::at_least_once));
    while (co_await next() != "activated true, connected true") continue;
    link.publish("t", std::string(128000, 'x'), Qos::at_least_once, false);
    link.publish("t", std::string(128001, 'x'), Qos::at_least_once, false);
    EXPECT_EQ((co_await next()).size(), 2 + 128000);
    EXPECT_EQ(co_await next(),
              "t={\"error\":{\"domain\":\"InvalidState\",\"message\":\"Message on topic t was too large: 128001 "
              "bytes.\",\"reason\":\"MessageTooLarge\"}}");
  });
}

}  // namespace
}  // namespace postwire
