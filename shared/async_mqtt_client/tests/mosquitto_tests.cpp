// The client with a real broker that stops and comes back while messages are on their way.
#include <map>

#include "async_mqtt_client/mqtt_client.h"
#include "async_mqtt_client/tests/mosquitto.h"
#include "audio_common/tests/support.h"

namespace async_mqtt_client {
namespace {

using namespace std::chrono_literals;

class RestartedBroker : public testing::Test {
 protected:
  void TearDown() override { audio_common::run(io_, tasks_.stop()); }

  // Publishes under each level of service while the broker restarts again and again. Gives what arrived, and how often.
  std::map<std::string, int> publish_during_restarts(Mosquitto& broker, int signal, int restarts) {
    const auto options = [&](const char* id) {
      return MqttConnectOptions{.client_id = id, .connector = unix_connector(broker.socket()), .reconnect_delay = 5ms};
    };
    MqttClient publisher(io_.get_executor(), options("publisher"));
    MqttClient subscriber(io_.get_executor(), options("subscriber"));
    std::map<std::string, int> arrived;

    const auto receive = [&]() -> Task<> {
      while (const auto message = co_await subscriber.messages().receive()) ++arrived[message->topic];
    };
    const auto script = [&]() -> Task<> {
      const Request subscribed = subscriber.subscribe({{"#", Qos::exactly_once}});
      co_await subscribed.done();
      for (int round = 0; round < restarts; ++round) {
        std::vector<Request> requests;
        for (int i = 0; i < 100; ++i) {
          for (const Qos qos : {Qos::at_most_once, Qos::at_least_once, Qos::exactly_once}) {
            const auto topic = fmt::format("{}/{}/{}", static_cast<int>(qos), round, i);
            requests.push_back(publisher.publish(topic, "", qos, false));
          }
        }
        const Request some = requests[static_cast<std::size_t>(round * 37 + 10) % requests.size()];
        co_await some.done();
        broker.stop(signal);
        broker.start();
        for (const Request& request : requests) EXPECT_TRUE(co_await request.done());
        // Granted by the new broker, behind the renewed subscription.
        const Request back = subscriber.subscribe({{"back", Qos::at_most_once}});
        co_await back.done();
      }
      const Request last = publisher.publish("last", "", Qos::exactly_once, false);
      co_await last.done();
      while (!arrived.contains("last")) co_await audio_common::system_clock().sleep(1ms);
      co_await tasks_.stop();
    };
    tasks_.spawn(publisher.run());
    tasks_.spawn(subscriber.run());
    tasks_.spawn(receive());
    audio_common::run(io_, script());
    return arrived;
  }

  asio::io_context io_{1};
  audio_common::Tasks tasks_{io_.get_executor()};
};

TEST_F(RestartedBroker, LosesAndRepeatsNothingWhenItKeepsItsStore) {
  Mosquitto broker("persistence true\n");
  const auto arrived = publish_during_restarts(broker, SIGTERM, 5);
  for (int round = 0; round < 5; ++round) {
    for (int i = 0; i < 100; ++i) {
      const auto name = fmt::format("/{}/{}", round, i);
      EXPECT_TRUE(arrived.contains("1" + name)) << name;
      EXPECT_EQ(arrived.contains("2" + name) ? arrived.at("2" + name) : 0, 1) << name;
    }
  }
}

TEST_F(RestartedBroker, GetsSubscriptionsAndUnfinishedMessagesAgainWithoutAStore) {
  Mosquitto broker;
  publish_during_restarts(broker, SIGKILL, 5);
}

}  // namespace
}  // namespace async_mqtt_client
