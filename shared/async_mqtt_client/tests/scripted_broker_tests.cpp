// The client against a broker that says what the test tells it: what a real one never does, and the
// bytes and their order. Packets are written in hex.
#include <boost/asio/local/connect_pair.hpp>
#include <boost/asio/local/stream_protocol.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include "async_mqtt_client/mqtt_client.h"
#include "audio_common/tests/manual_clock.h"
#include "audio_common/tests/support.h"

namespace async_mqtt_client {
namespace {

using namespace std::chrono_literals;
using audio_common::Stream;

std::string from_hex(std::string_view hex) {
  std::string bytes;
  for (std::size_t i = 0; i + 1 < hex.size(); i += 2) {
    while (hex[i] == ' ') ++i;
    bytes += static_cast<char>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16));
  }
  return bytes;
}
std::string to_hex(std::string_view bytes) {
  std::string hex;
  for (const char byte : bytes) hex += fmt::format("{:02x}", static_cast<unsigned char>(byte));
  return hex;
}

class ScriptedBroker : public testing::Test {
 protected:
  static constexpr std::string_view new_session = "20020000", old_session = "20020100";

  // The client's tasks end before its test does.
  void TearDown() override { audio_common::run(io_, tasks_.stop()); }

  MqttClient& start(MqttConnectOptions options = {}) {
    options.client_id = "c";
    options.clock = &clock_;
    options.connector = [this]() -> Task<std::expected<Stream, std::string>> {
      asio::local::stream_protocol::socket ours(io_), theirs(io_);
      asio::local::connect_pair(ours, theirs);
      opened_.try_send(Stream(std::move(theirs)));
      co_return Stream(std::move(ours));
    };
    client_.emplace(io_.get_executor(), std::move(options));
    tasks_.spawn(client_->run());
    return *client_;
  }

  // Takes the client's next connection and its CONNECT.
  Task<std::string> connection() {
    auto opened = co_await opened_.receive();
    stream_.emplace(std::move(*opened));
    co_return co_await packet();
  }
  Task<> accept(std::string_view connack) {
    co_await connection();
    co_await send(connack);
  }
  Task<std::string> packet() {
    std::string bytes(2, 0);
    co_await asio::async_read(*stream_, asio::buffer(bytes), asio::use_awaitable);
    bytes.resize(2 + static_cast<std::size_t>(bytes[1]));
    co_await asio::async_read(*stream_, asio::buffer(bytes.data() + 2, bytes.size() - 2), asio::use_awaitable);
    co_return to_hex(bytes);
  }
  Task<> send(std::string_view hex) {
    const std::string bytes = from_hex(hex);
    co_await asio::async_write(*stream_, asio::buffer(bytes), asio::use_awaitable);
  }
  // The next packets, each by its type and flags and, where it has one, its identifier: "34:0002".
  Task<std::string> packets(int count) {
    std::string seen;
    while (count-- > 0) {
      const std::string next = co_await packet();
      const std::size_t id = next[0] != '3' ? 4 : 8 + 2 * std::stoul(next.substr(4, 4), nullptr, 16);
      const bool numbered = next.size() >= id + 4 && !next.starts_with("30") && !next.starts_with("31");
      seen += next.substr(0, 2) + (numbered ? ":" + next.substr(id, 4) : "") + " ";
    }
    co_return seen;
  }
  void close() { stream_.reset(); }
  void pass(std::chrono::seconds time) {
    for (; time > 0s; time -= 1s) {
      io_.restart();
      io_.poll();
      clock_.advance(1s);
    }
  }
  void play(const std::function<Task<>()>& script) { audio_common::run(io_, script()); }

  asio::io_context io_{1};
  audio_common::ManualClock clock_{io_.get_executor(), {}};
  audio_common::Tasks tasks_{io_.get_executor()};
  audio_common::Channel<Stream> opened_{io_.get_executor(), 100};
  std::optional<MqttClient> client_;
  std::optional<Stream> stream_;
};

TEST_F(ScriptedBroker, ResumesWhatIsUnfinishedAndRenewsWhatTheBrokerLost) {
  int reconnections = 0;
  MqttClient& client = start({.clean_session = true, .on_reconnected = [&] { ++reconnections; }});
  const auto script = [&]() -> Task<> {
    const std::string first = co_await connection();
    EXPECT_EQ(first,
              "100d"
              "00044d515454"
              "04"
              "02"
              "000a"
              "000163");
    co_await send(new_session);
    const Request granted = client.subscribe({{"a/+", Qos::at_least_once}, {"b/#", Qos::exactly_once}});
    client.publish("a", "0", Qos::at_most_once, true);
    client.publish("a", "1", Qos::at_least_once, false);
    client.publish("a", "2", Qos::exactly_once, false);
    const Request released = client.publish("a", "3", Qos::exactly_once, false);
    EXPECT_EQ(co_await packet(),
              "820e0001"
              "0003612f2b01"
              "0003622f2302");
    EXPECT_EQ(co_await packet(),
              "3104"
              "000161"
              "30");
    EXPECT_EQ(co_await packets(3), "32:0003 34:0004 34:0005 ");
    co_await send("9004000101 02 50020005");
    EXPECT_EQ(co_await packets(1), "62:0005 ");
    EXPECT_TRUE(co_await granted.done());
    close();
    pass(1s);
    client.publish("a", "4", Qos::at_least_once, false);

    const std::string second = co_await connection();
    EXPECT_EQ(second.substr(18, 2), "00") << "later connections resume";
    co_await send(old_session);
    EXPECT_EQ(co_await packets(4), "3a:0003 3c:0004 62:0005 32:0006 ");
    EXPECT_EQ(reconnections, 1);
    close();
    pass(1s);

    co_await accept(new_session);
    EXPECT_EQ(co_await packet(),
              "820e0007"
              "0003612f2b01"
              "0003622f2302");
    EXPECT_EQ(co_await packets(4), "3a:0003 3c:0004 3c:0005 3a:0006 ");
    EXPECT_EQ(reconnections, 2);
    co_await send("90040007010250020005");
    EXPECT_EQ(co_await packets(1), "62:0005 ");
    co_await send("70020005");
    EXPECT_TRUE(co_await released.done());
  };
  play(script);
}

TEST_F(ScriptedBroker, TriesAgainASecondAfterEachFailure) {
  start();
  const auto script = [&]() -> Task<> {
    for (const std::string_view reply : {"d000", "20020005", "20020", "2003000000", "ffffffffff"}) {
      co_await connection();
      co_await send(reply);
      close();
      pass(1s);
    }
    co_await accept(new_session);
    client_->publish("a", "", Qos::at_least_once, false);
    EXPECT_EQ(co_await packets(1), "32:0001 ");
  };
  play(script);
}

TEST_F(ScriptedBroker, DeliversAMessageOfQos2OnceUntilItIsReleased) {
  MqttClient& client = start();
  const auto script = [&]() -> Task<> {
    co_await accept(new_session);
    co_await send(
        "3406000161000731"
        "3c06000161000731"
        "3206000161000832"
        "3004000161"
        "33");
    EXPECT_EQ(co_await packets(3), "50:0007 50:0007 40:0008 ");
    close();
    pass(1s);
    co_await accept(old_session);
    co_await send(
        "3c06000161000731"
        "62020007"
        "62020063"
        "3406000161000734");
    EXPECT_EQ(co_await packets(4), "50:0007 70:0007 70:0063 50:0007 ");
    close();
    pass(1s);
    co_await accept(new_session);
    co_await send("3406000161000735");  // the broker numbers afresh
    EXPECT_EQ(co_await packets(1), "50:0007 ");

    std::string delivered;
    while (client.messages().size() > 0) delivered += client.messages().try_receive()->payload;
    EXPECT_EQ(delivered, "12345");
  };
  play(script);
}

TEST_F(ScriptedBroker, GoesOnWithRequestsAndPingsWhileItsUserIsBusy) {
  MqttClient& client = start();
  const auto script = [&]() -> Task<> {
    co_await accept(new_session);
    for (int i = 0; i < 102; ++i) co_await send("3206000161000131");
    for (int i = 0; i < 100; ++i) co_await packet();
    client.publish("a", "", Qos::at_least_once, false);
    EXPECT_EQ(co_await packets(1), "32:0001 ");
    pass(8s);
    client.publish("a", "", Qos::at_most_once, false);
    EXPECT_EQ(co_await packets(1), "30 ") << "no ping before 9 seconds";
    pass(1s);
    EXPECT_EQ(co_await packet(), "c000");
    client.messages().close();  // nobody wants the rest, which is acknowledged all the same
    EXPECT_EQ(co_await packets(2), "40:0001 40:0001 ");
  };
  play(script);
}

TEST_F(ScriptedBroker, DisconnectsWhenAllIsComplete) {
  MqttClient& client = start();
  const auto script = [&]() -> Task<> {
    co_await accept(new_session);
    client.publish("a", "", Qos::exactly_once, false);
    EXPECT_EQ(co_await packets(1), "34:0001 ");
    client.disconnect();
    co_await send("50020001");
    EXPECT_EQ(co_await packets(1), "62:0001 ");
    co_await send("70020001");
    EXPECT_EQ(co_await packet(), "e000");
    co_await tasks_.wait();
    EXPECT_TRUE(client.messages().closed());
    const Request late = client.publish("a", "", Qos::at_most_once, false);
    EXPECT_FALSE(co_await late.done());

    start().disconnect();  // offline: the client ends
    co_await tasks_.wait();
  };
  play(script);
}

TEST_F(ScriptedBroker, TellsWhyARequestFailed) {
  MqttClient& client = start();
  const auto script = [&]() -> Task<> {
    const Request early = client.publish("a", "", Qos::at_least_once, false, Offline::fail);
    EXPECT_EQ((co_await early.done()).error(), "no connection");
    co_await accept(new_session);
    const Request refused = client.subscribe({{"a", Qos::at_most_once}, {"b", Qos::at_most_once}});
    co_await packet();
    co_await send("900400020080");
    EXPECT_EQ((co_await refused.done()).error(), "broker refused subscription to b");
    // What a broker ends the connection for never leaves the client.
    const std::string too_deep(200, '/');
    for (const std::string& topic : std::vector<std::string>{"", "a/+", "a\tb", "a\xC3", "a\xED\xA0\x80", too_deep}) {
      const Request invalid = client.publish(topic, "", Qos::at_least_once, false);
      EXPECT_EQ((co_await invalid.done()).error(), "invalid topic name");
    }
    for (const std::string& filter : std::vector<std::string>{"", "a/#/b", "a+", "a/b#", too_deep}) {
      const Request invalid = client.unsubscribe({filter});
      EXPECT_EQ((co_await invalid.done()).error(), "invalid topic filter");
    }
  };
  play(script);
}

TEST_F(ScriptedBroker, KeepsToWhatBrokersAllowOfQos2) {
  MqttClient& client = start();
  const auto script = [&]() -> Task<> {
    co_await accept(new_session);
    for (int i = 0; i < 21; ++i) client.publish("a", "", Qos::exactly_once, false);
    client.publish("b", "", Qos::at_least_once, false);
    for (int i = 0; i < 19; ++i) co_await packet();
    EXPECT_EQ(co_await packets(1), "32:0016 ");
    co_await send(
        "50020001"
        "70020001");
    EXPECT_EQ(co_await packets(2), "62:0001 34:0014 ");
  };
  play(script);
}

TEST_F(ScriptedBroker, NumbersRequestsAndSkipsWhatIsInUse) {
  MqttClient& client = start();
  const auto script = [&]() -> Task<> {
    co_await accept(new_session);
    client.publish("a", "", Qos::at_least_once, false);
    EXPECT_EQ(co_await packets(1), "32:0001 ");
    for (int i = 2; i <= 65535; ++i) {
      const Request written = client.publish("a", "", Qos::at_most_once, false);
      if (i % 1000 == 0) co_await packets(1000 - (i == 1000));
      if (i % 1000 == 0) co_await written.done();
    }
    co_await packets(535);
    client.publish("a", "", Qos::at_least_once, false);
    EXPECT_EQ(co_await packets(1), "32:0002 ");
  };
  play(script);
}

}  // namespace
}  // namespace async_mqtt_client
