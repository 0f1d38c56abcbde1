// The client with a center that answers over a real broker.
#include "async_mqtt_client/mqtt_client.h"
#include "async_mqtt_client/tests/mosquitto.h"
#include "audio_common/tests/manual_clock.h"
#include "audio_common/tests/support.h"
#include "center_rpc/center_rpc_client.h"
#include "center_rpc/messages.h"

namespace center_rpc {
namespace {

using async_mqtt_client::MqttClient;
using async_mqtt_client::Qos;

struct TrackUrls {
  std::map<std::string, std::string> tracks;
};
constexpr auto describe(json::As<TrackUrls>) {
  return json::record("GetTrackUrlsReturn", json::open, json::member("tracks", &TrackUrls::tracks));
}

class Center : public testing::Test {
 protected:
  using Urls = std::expected<TrackUrls, std::string>;

  void SetUp() override {
    audio_common::write_text(files_ / "broker", broker_.socket());
    ::setenv("POSTWIRE_BROKER_FILE", (files_ / "broker").c_str(), 1);
  }
  void TearDown() override { audio_common::run(io_, tasks_.stop()); }

  // Up to the store's client, with its messages handed to it.
  Task<> start() {
    tasks_.spawn(center_.run());
    auto events = std::make_shared<postwire::Events>(io_.get_executor(), 100);
    auto link = co_await postwire::PostWireClient::create(events);
    while (!link->is_connected()) co_await audio_common::system_clock().sleep(std::chrono::milliseconds(1));
    client_.emplace(*link, "1", clock_);
    link->subscribe(client_->return_topic(), Qos::at_least_once);
    const auto subscribed = center_.subscribe({{"center/#", Qos::at_most_once}});
    co_await subscribed.done();
    tasks_.spawn([](auto events, CenterRpcClient& client) -> Task<> {
      while (const auto event = co_await events->receive()) {
        if (const auto* message = std::get_if<postwire::Message>(&*event)) client.handle(message->payload);
      }
    }(std::move(events), *client_));
  }
  void ask(std::string track, Urls& urls) {
    tasks_.spawn([](CenterRpcClient& client, std::string track, Urls& urls, auto& answered) -> Task<> {
      const std::map<std::string, std::string> method{{"GetTrackUrls", track}};
      urls = co_await client.call<TrackUrls>(method);
      answered.notify_all();
    }(*client_, std::move(track), urls, answered_));
  }
  // The next request: its context, after a look at the rest.
  Task<std::string> request(std::string track) {
    const auto message = co_await center_.messages().receive();
    EXPECT_EQ(message->topic, "center/command/content-urls/rpc");
    const auto envelope = json::read<CenterMqttPayload>(message->payload);
    const auto rpc = json::read<RpcMessage>(envelope->message.text);
    const auto context = std::get<Request>(*rpc).context;
    EXPECT_EQ(message->payload, fmt::format(R"({{"timestamp":1500,"apiVersion":"1.0.0","mqttReturnTopic":)"
                                            R"("site/1/command/rpc/trackvault","mqttAckTopic":null,"message":)"
                                            R"({{"Request":{{"context":"{}","method":{{"GetTrackUrls":"{}"}}}}}}}})",
                                            context, track));
    co_return context;
  }
  void answer(std::string_view message) {
    center_.publish("site/1/command/rpc/trackvault", fmt::format(R"([0, "", null, null, {}])", message),
                    Qos::at_least_once, false);
  }

  async_mqtt_client::Mosquitto broker_;
  audio_common::TemporaryDirectory files_;
  audio_common::asio::io_context io_{1};
  audio_common::ManualClock clock_{io_.get_executor(), audio_common::Clock::Wall(std::chrono::milliseconds(1500))};
  audio_common::Tasks tasks_{io_.get_executor()};
  MqttClient center_{io_.get_executor(),
                     {.client_id = "center", .connector = async_mqtt_client::unix_connector(broker_.socket())}};
  std::optional<CenterRpcClient> client_;
  audio_common::Wakeup answered_{io_.get_executor()};
};

TEST_F(Center, AnswersEachRequestByItsContext) {
  const std::function<Task<>()> script = [&]() -> Task<> {
    co_await start();
    Urls first, second, third, late;
    ask("a", first);
    const std::string a = co_await request("a");
    ask("b", second);
    const std::string b = co_await request("b");
    ask("c", third);
    const std::string c = co_await request("c");
    ask("d", late);
    co_await request("d");

    answer("{}");
    answer(fmt::format(R"({{"Ack": {{"context": "{}"}}}})", a));
    answer(R"({"OkResponse": {"context": "nobody", "data": 1}})");
    answer(R"({"ErrorResponse": {"data": 1}})");
    answer(fmt::format(R"({{"ErrorResponse": {{"context": "{}", "data": {{ "reason": "x" }}}}}})", b));
    co_await answered_.wait();
    EXPECT_EQ(second.error(), R"({"reason":"x"})");
    answer(fmt::format(R"({{"OkResponse": {{"context": "{}", "data": {{"tracks": {{"t": "u"}}}}}}}})", a));
    co_await answered_.wait();
    EXPECT_EQ(first->tracks.at("t"), "u");
    answer(fmt::format(R"({{"OkResponse": {{"context": "{}", "data": {{}}}}}})", c));
    co_await answered_.wait();
    EXPECT_EQ(third.error(), "missing field `tracks` at line 1 column 2");

    clock_.advance(std::chrono::seconds(10));
    co_await answered_.wait();
    EXPECT_EQ(late.error(), "deadline has elapsed");
  };
  audio_common::run(io_, script());
}

}  // namespace
}  // namespace center_rpc
