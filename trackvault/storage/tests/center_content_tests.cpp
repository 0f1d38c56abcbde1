// Content from a center that answers over a real broker, with files on a real server.
#include "async_mqtt_client/mqtt_client.h"
#include "async_mqtt_client/tests/mosquitto.h"
#include "center_rpc/messages.h"
#include "fixture.h"
#include "http/server.h"
#include "http/tests/staying_caller.h"
#include "trackvault/storage/center_content_download.h"

namespace trackvault::storage {
namespace {

using async_mqtt_client::Qos;

const TracklistId library{{1}};
const TrackId first{{2}}, second{{3}};

CenterContent center_content(std::initializer_list<TrackId> tracks) {
  CenterContent content;
  Tracklist list{.tags = {text(library)}, .library = true};
  for (const TrackId& id : tracks) {
    // What it says about the file is not to be believed.
    content.tracks[id] = {.filename = "a.mp3",
                          .tags = {text(library)},
                          .signature = std::string(40, '0'),
                          .size_bytes = 5,
                          .duration = 7};
    list.rows.push_back({.id = {id.uuid}, .track_id = id});
  }
  content.tracklists[library] = list;
  return content;
}

TEST(CenterContent, IsCheckedAsAWhole) {
  const auto fault = [](const std::function<void(CenterContent&)>& change) {
    CenterContent content = center_content({first, second});
    change(content);
    const auto tag = check_center_content(content);
    return tag ? *tag : tag.error().message;
  };
  const std::string tag = text(library);
  EXPECT_EQ(fault([](auto&) {}), tag);
  EXPECT_EQ(fault([](auto& c) { c.tracklists.clear(); }), "No library was found.");
  EXPECT_EQ(fault([](auto& c) { c.tracks[first].tags = {"x"}; }),
            fmt::format("All tracks must have the library tag {}.", tag));
  EXPECT_EQ(fault([](auto& c) { c.tracklists[library].rows.pop_back(); }),
            "The library contains 1 tracks but should contain 2 tracks.");
  EXPECT_EQ(fault([](auto& c) { c.tracklists[library].rows.push_back({.track_id = first}); }), tag);
  EXPECT_EQ(fault([](auto& c) { c.tracklists[library].tags = {"x"}; }),
            fmt::format("Illegal on library {}. Must be its own id as single tag or be untagged.", tag));
  EXPECT_EQ(fault([](auto& c) { c.tracklists[library].tags = {}; }), tag);
  EXPECT_EQ(fault([&](auto& c) { c.tracklists[{{9}}] = {.tags = {tag}, .rows = {{.track_id = {{8}}}}}; }),
            fmt::format("Tracklist row in tracklist {} contains track {} which does not belong to the center content.",
                        text(TracklistId{{9}}), text(audio_common::Uuid{8})));
}

class CenterTest : public StorageTest {
 protected:
  void SetUp() override {
    audio_common::write_text(folder / "broker", broker.socket());
    ::setenv("POSTWIRE_BROKER_FILE", (folder / "broker").c_str(), 1);
    ASSERT_TRUE(server.listen(http::Tcp{"127.0.0.1:0"}));
    start();
    run(io, connect());
  }
  void TearDown() override {
    run(io, links.stop());
    run(io, server.stop());
    StorageTest::TearDown();
  }

  Task<> connect() {
    links.spawn(center_side.run());
    auto events = std::make_shared<postwire::Events>(io.get_executor(), 100);
    auto link = co_await postwire::PostWireClient::create(events);
    while (!link->is_connected()) co_await audio_common::system_clock().sleep(std::chrono::milliseconds(1));
    client.emplace(*link, "1", clock);
    center = &*client;
    link->subscribe(client->return_topic(), Qos::at_least_once);
    const auto subscribed = center_side.subscribe({{"center/#", Qos::at_most_once}});
    co_await subscribed.done();
    links.spawn([](auto events, center_rpc::CenterRpcClient& client) -> Task<> {
      while (const auto event = co_await events->receive()) {
        if (const auto* message = std::get_if<postwire::Message>(&*event)) client.handle(message->payload);
      }
    }(std::move(events), *client));
    links.spawn(answer_requests());
  }

  // Every track's address is its id, unless the answers are prepared.
  Task<> answer_requests() {
    while (const auto message = co_await center_side.messages().receive()) {
      ++requests;
      const auto envelope = json::read<center_rpc::CenterMqttPayload>(message->payload);
      const auto rpc = json::read<center_rpc::RpcMessage>(envelope->message.text);
      const auto& request = std::get<center_rpc::Request>(*rpc);
      const auto method =
          json::read<std::map<std::string, std::map<std::string, std::vector<std::string>>>>(request.method.text);
      std::string urls;
      for (const std::string& id : method->at("GetTrackUrls").at("trackIds")) {
        urls +=
            fmt::format(R"({}"{}": {{"url": "http://{}/{}"}})", urls.empty() ? "" : ", ", id, server.tcp_address(), id);
      }
      if (is_silent) continue;
      center_side.publish(
          std::string(client->return_topic()),
          fmt::format(R"([0, "", null, null, {{"OkResponse": {{"context": "{}", "data": {{"tracks": {{{}}}}}}}}}])",
                      request.context, urls),
          Qos::at_least_once, false);
    }
  }
  // Status codes come first, then the content.
  Task<http::Reply> serve(http::Request& request) {
    on_download();
    auto& answers = statuses[request.path.substr(1)];
    const unsigned status = answers.empty() ? 200 : answers.front();
    if (!answers.empty()) answers.erase(answers.begin());
    http::Response response = http::empty_response(status);
    response.body = "content of " + request.path.substr(1);
    co_return response;
  }

  std::string sync(CenterContent content) {  // the error's message, or ""
    std::optional<std::string> message;
    links.spawn([](DeviceStorage& storage, CenterContent content, auto& message) -> Task<> {
      const auto synced = co_await storage.sync_center_content(std::move(content), http::staying_caller);
      message = synced ? "" : synced.error().message;
    }(*storage, std::move(content), message));
    wait_for([&] {
      if (!message && clock.next_due()) clock.advance(std::chrono::seconds(1));
      return message.has_value();
    });
    return message.value_or("hangs");
  }

  async_mqtt_client::Mosquitto broker;
  audio_common::Tasks links{io.get_executor()};
  async_mqtt_client::MqttClient center_side{
      io.get_executor(), {.client_id = "center", .connector = async_mqtt_client::unix_connector(broker.socket())}};
  http::Server server{io.get_executor(), {{"GET", "**", [this](http::Request& r) { return serve(r); }}}};
  std::optional<center_rpc::CenterRpcClient> client;
  std::map<std::string, std::vector<unsigned>> statuses;
  std::function<void()> on_download = [] {};
  int requests = 0;
  bool is_silent = false;
};

TEST_F(CenterTest, ContentArrivesWithItsFiles) {
  statuses[text(first.uuid)] = {500, 403};
  EXPECT_EQ(sync(center_content({first, second})), "");
  EXPECT_EQ(requests, 2);
  const auto track = db().database.track(first);
  ASSERT_TRUE(track);
  EXPECT_EQ(stored(*track), "content of " + text(first.uuid));
  EXPECT_EQ(track->size_bytes, 47u);
  EXPECT_EQ(track->duration, 0u);
  EXPECT_TRUE(storage->track_states().at(second).available);

  crash();
  EXPECT_EQ(stored(*db().database.track(second)), "content of " + text(second.uuid));
  EXPECT_EQ(db().database.tracklist(library)->rows.size(), 2u);
  EXPECT_EQ(count_files(internal), 2u);

  // The same tracks under another library: nothing is fetched again.
  CenterContent content = center_content({first});
  const TracklistId other{{5}};
  content.tracks[first].tags = {text(other)};
  content.tracklists = {{other, {.tags = {text(other)}, .library = true, .rows = {{.id = {{6}}, .track_id = first}}}}};
  EXPECT_EQ(sync(content), "");
  EXPECT_EQ(requests, 2);
}

TEST_F(CenterTest, ATrackThatLeavesMeanwhileIsFetchedToo) {
  const TracklistId old{{5}};
  CenterContent content = center_content({first});
  content.tracks[first].tags = {text(old)};
  content.tracklists = {{old, {.library = true, .rows = {{.id = {{6}}, .track_id = first}}}}};
  ASSERT_EQ(sync(content), "");
  on_download = [&] { storage->remove_tracks(db().database.delete_tracklist(old).tracks); };
  ASSERT_EQ(sync(center_content({first, second})), "");
  crash();
  EXPECT_EQ(stored(*db().database.track(first)), "content of " + text(first.uuid));
}

TEST_F(CenterTest, AFailureChangesNothing) {
  statuses[text(second.uuid)] = {404};
  EXPECT_EQ(sync(center_content({first, second})), "File not found");
  CenterContent content = center_content({first});
  content.tracklists[audio_common::music_tracklist] = {.tags = {text(library)}};
  EXPECT_EQ(sync(content), "The id: music, is already in used by a resource of type: tracklists");
  EXPECT_TRUE(db().database.tracks().empty());
  wait_for([&] { return count_files(internal) == 0; });
}

TEST_F(CenterTest, ASilentCenterAndAStubbornServerAreGivenUp) {
  is_silent = true;
  EXPECT_EQ(sync(center_content({first})), "Failed to retrieve track URLs. Maximum number of retries reached.");
  EXPECT_EQ(requests, 8);
  is_silent = false;
  requests = 0;
  statuses[text(first.uuid)] = std::vector<unsigned>(100, 403);
  EXPECT_EQ(sync(center_content({first})), "Failed to retrieve track URLs. Maximum number of retries reached.");
  EXPECT_EQ(requests, 8);
}

}  // namespace
}  // namespace trackvault::storage
