#include "audio_common/tests/manual_clock.h"
#include "audio_common/tests/support.h"
#include "json/utf8.h"
#include "zoa-edge-api/core/mqtt/event_publisher.h"
#include "zoa-edge-api/core/mqtt/trackvault_watch.h"
#include "zoa-edge-api/records/event_envelope.h"

namespace zoa_edge_api {
namespace {

using namespace std::chrono_literals;

TEST(Chunks, EveryEnvelopeFitsTheLinkAndNoCharacterIsCut) {
  for (const std::string_view piece : {"a", "\"", "\x01", "a\u20ac\\", "\U0001F50Aab", "\"\"\U0001F50A"}) {
    std::string payload, joined;
    while (payload.size() < 300'000) payload += piece;
    for (const std::string_view chunk : cut_into_chunks(payload)) {
      const EventEnvelope widest{"1.4", ~0ull, ~0ull, ~0ull, std::string(chunk), ~0u};
      EXPECT_LE(json::compact(widest).size(), 128'000u);
      EXPECT_LE(chunk.size(), 100'000u);
      EXPECT_TRUE(json::is_utf8(chunk));
      joined += chunk;
    }
    EXPECT_TRUE(joined == payload);
  }
  EXPECT_EQ(cut_into_chunks(std::string(100'000, 'a')).size(), 1u);
}

class MqttRouterTest : public testing::Test {
 protected:
  void SetUp() override {
    ::setenv("POSTWIRE_BROKER_FILE", (directory_ / "no broker").c_str(), 1);
    audio_common::run(io_, connect());
    subscription_ = router_->subscribe("t");
  }
  void TearDown() override { events_->close(); }
  Task<> connect() {
    auto link = co_await postwire::PostWireClient::create(events_);
    router_.emplace(io_.get_executor(), link.value());
  }
  // All that waits; a loss as its count with a minus.
  std::vector<std::string> received() {
    std::vector<std::string> items;
    audio_common::Tasks reader(io_.get_executor());
    reader.spawn([](Subscription& subscription, auto& items) -> Task<> {
      while (const auto item = co_await subscription.receive()) {
        const auto* lost = std::get_if<Subscription::Lost>(&*item);
        items.push_back(lost ? fmt::format("-{}", lost->count) : std::get<std::string>(*item));
      }
    }(*subscription_, items));
    io_.restart();
    io_.poll();
    audio_common::run(io_, reader.stop());
    return items;
  }
  bool comes_to(bool allowed) {
    for (int tries = 0; tries < 2000; ++tries) {
      io_.restart();
      io_.run_for(5ms);
      clock_.advance(1s);
      router_->on_message({"t", "m"});
      if (received().empty() != allowed) return true;
    }
    return false;
  }

  const base::TemporaryDirectory directory_;
  audio_common::asio::io_context io_;
  audio_common::ManualClock clock_{io_.get_executor(), {}};
  std::shared_ptr<postwire::Events> events_ = std::make_shared<postwire::Events>(io_.get_executor(), 10);
  std::optional<MqttRouter> router_;
  std::shared_ptr<Subscription> subscription_;
};

TEST_F(MqttRouterTest, ASlowReaderLosesTheOldestAndIsToldHowMany) {
  router_->allow_api_calls(true);
  for (int number = 0; number < 130; ++number) router_->on_message({"t", std::to_string(number)});
  router_->on_message({"other", "x"});
  const auto items = received();
  ASSERT_EQ(items.size(), 129u);
  EXPECT_EQ(items[0] + " " + items[1] + " " + items.back(), "-2 2 129");
}

TEST_F(MqttRouterTest, MessagesPassOnlyWhileTheStoreAllowsIt) {
  const std::string folder = directory_ / "store", file = folder + "/db.json";
  const std::string allowing = R"({"tracks":{},"allowApiCallsOverExternalMqtt":true})";
  audio_common::Tasks watch(io_.get_executor());
  watch.spawn(watch_trackvault_db(*router_, folder, clock_));
  const std::function<void()> ways_to_forbid[] = {
      [&] { base::write_text(file, R"({"allowApiCallsOverExternalMqtt":false})"); },
      [&] { base::write_text(file, "{"); },
      [&] { std::filesystem::remove(file); },
      [&] { std::filesystem::rename(folder, folder + ".old"); },
      [&] { std::filesystem::remove_all(folder); },
  };
  EXPECT_TRUE(comes_to(false));
  for (const auto& forbid : ways_to_forbid) {
    std::filesystem::create_directory(folder);
    base::write_text(folder + "/new", allowing);
    std::filesystem::rename(folder + "/new", file);
    EXPECT_TRUE(comes_to(true));
    forbid();
    EXPECT_TRUE(comes_to(false));
  }
  audio_common::run(io_, watch.stop());
}

}  // namespace
}  // namespace zoa_edge_api
