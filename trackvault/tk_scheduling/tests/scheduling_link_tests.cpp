// The link with a real broker; the scheduler is another client there.
#include <filesystem>

#include "async_mqtt_client/tests/mosquitto.h"
#include "trackvault/content_store/tests/fixture.h"
#include "trackvault/tk_scheduling/scheduling_link.h"

namespace trackvault::tk_scheduling {

using namespace std::chrono_literals;
using async_mqtt_client::Qos;
using audio_common::Task;

class SchedulingLink : public content_store::StoreTest {
 protected:
  void TearDown() override {
    audio_common::run(io, tasks.stop());
    StoreTest::TearDown();
  }

  void start(std::string_view site) {
    tasks.spawn(scheduler.run());
    tasks.spawn(receive_offers());
    scheduler.subscribe({{topics + "capabilities", Qos::at_least_once}});
    audio_common::write_text(settings, fmt::format(R"({{"siteId":"{}",{}}})", site_id, site));
    tasks.spawn(run(store, settings, async_mqtt_client::unix_connector(broker.socket()), clock));
  }
  Task<> receive_offers() {
    while (const auto message = co_await scheduler.messages().receive()) offer = message->payload;
  }
  // Time passes a hundred times as fast meanwhile.
  template <class Condition>
  bool eventually(Condition condition) {
    for (int i = 0; i < 30000 && !condition(); ++i) {
      io.restart();
      io.run_for(1ms);
      clock.advance(100ms);
    }
    return condition();
  }

  const std::string site_id = "4f6319aa-416c-4d5e-821f-87cb12956d48";
  const std::string topics = "site/" + site_id + "/scheduling/trackvault/";
  const std::string settings = folder / "site.json";
  async_mqtt_client::Mosquitto broker;
  async_mqtt_client::MqttClient scheduler{
      io.get_executor(),
      {.client_id = "scheduler", .connector = async_mqtt_client::unix_connector(broker.socket()), .clock = &clock}};
  std::string offer;
  audio_common::Tasks tasks{io.get_executor()};
};

constexpr const char* leader = R"("mqttBrokerHost":"a","mqttBrokerPort":1,"isLeader":true)";
constexpr const char* follower = R"("mqttBrokerHost":"a","mqttBrokerPort":1,"isLeader":false)";

TEST_F(SchedulingLink, OffersWhatThereIsAndObeys) {
  const std::string state = R"({"a":{"music":{"scheduleId":"s","scheduleEntryId":"e"}}})";
  scheduler.publish(topics + "state", state, Qos::at_least_once, true);
  add_track("song", {"music"});
  call(tk_shared::CreatePlayerInstanceParams{"a"});
  start(leader);
  EXPECT_TRUE(eventually([&] { return offer.find("\"schedulableInstances\": {\n    \"a\": {}\n  }") != offer.npos; }));
  EXPECT_TRUE(eventually([&] { return next() == "song"; }));

  scheduler.publish(topics + "state", "[]", Qos::at_least_once, false);
  scheduler.publish(topics + "trigger", R"({"action":"x","instance":"a"})", Qos::at_least_once, false);
  scheduler.publish(topics + "state", "{}", Qos::at_least_once, false);
  EXPECT_TRUE(eventually([&] { return next() == "-"; }));

  offer.clear();
  broker.stop(SIGKILL);  // it forgets what it retained
  broker.start();
  EXPECT_TRUE(eventually([&] { return !offer.empty(); }));
}

TEST_F(SchedulingLink, StoreEndsWithItsSite) {
  start(leader);
  EXPECT_TRUE(eventually([&] { return !offer.empty(); }));
  EXPECT_FALSE(stopped);
  std::filesystem::remove(settings);
  EXPECT_TRUE(eventually([&] { return stopped; }));
}

TEST_F(SchedulingLink, StoreEndsWhereAnotherDeviceLeads) {
  start(follower);
  EXPECT_TRUE(eventually([&] { return stopped; }));
  EXPECT_EQ(offer, "");
}

}  // namespace trackvault::tk_scheduling
