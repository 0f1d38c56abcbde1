// Calls of the API, and what its subscribers hear.
#include "json/merge.h"
#include "trackvault/content_store/tests/fixture.h"

namespace trackvault::content_store {
namespace {

class ApiCalls : public StoreTest {
 protected:
  std::shared_ptr<FakeClient> subscribe() {
    auto client = std::make_shared<FakeClient>();
    audio_common::run(io, [&]() -> Task<> { co_await store.add_subscriber(client); }());
    return client;
  }
  // The state that a client has who applies all that it heard. Null and absent are the same to it.
  static json::Value heard(const FakeClient& client) {
    json::Value state;
    for (const std::string& text : client.texts) {
      const auto message = *json::read<json::Value>(std::string_view(text));
      const auto notifications = message.array() ? *message.array() : json::Array{message};
      for (const json::Value& notification : notifications) apply(state, notification);
    }
    return without_nulls(state);
  }
  static json::Value without_nulls(const json::Value& value) {
    json::Value kept;
    json::merge(kept, value);
    return kept;
  }

 private:
  static void apply(json::Value& state, const json::Value& notification) {
    json::Value* at = &state;
    const json::Value& params = *notification.find("params");
    std::istringstream path(*params.find("path")->string());
    for (std::string key; std::getline(path, key, '/');) at = &(*at->object())[key];
    if (*notification.find("method")->string() == "set")
      *at = *params.find("body");
    else
      json::merge(*at, *params.find("body"));
  }
};

TEST_F(ApiCalls, ListenerEndsUpWithTheWholeState) {
  const auto early = subscribe();
  EXPECT_EQ(call(CreatePlayerInstanceParams{"a", {}}), "");
  const TrackId track = add_track("1");
  store.publish_changes({merge_at_root(json::Object{{"db", json::value(store.full_state().db)}})});
  const TracklistId list = add_tracklist({track});
  EXPECT_EQ(call(SetDefaultProxy{Proxy{*Url::parse("http://proxy/")}}), "");
  EXPECT_EQ(call(SetAllowApiCallsOverExternalMqtt{true}), "");
  const auto late = subscribe();
  schedule({text(list)});
  EXPECT_EQ(next(), "1");
  store.on_player_event("a", PlayerStatus(player_status::Playing()));
  store.on_player_event("a", TKPlayerEvent(track));
  EXPECT_EQ(call(CreatePlayerInstanceParams{"b", {}}), "");
  EXPECT_EQ(call(RemovePlayer{"a"}), "");
  EXPECT_EQ(call(RemoveTracklist{list}), "");
  EXPECT_EQ(call(SetDefaultProxy{}), "");

  const json::Value state = without_nulls(json::value(store.full_state()));
  EXPECT_EQ(heard(*early), state);
  EXPECT_EQ(heard(*late), state);

  // The whole state takes megabytes, and has one text for many, though somebody edits while they read it.
  EXPECT_EQ(late->unread[0], early->unread[0]);
  for (int edit = 0; edit < 100; ++edit) EXPECT_EQ(call(SetAllowApiCallsOverExternalMqtt{edit % 2 == 0}), "");
  EXPECT_NE(subscribe()->unread[0], early->unread[0]);
}

TEST_F(ApiCalls, NotificationsHaveTheirForm) {
  const auto client = subscribe();
  EXPECT_EQ(call(SetAllowApiCallsOverExternalMqtt{true}), "");
  EXPECT_EQ(client->texts.at(1), R"({
  "method": "set",
  "params": {
    "body": true,
    "path": "db/allowApiCallsOverExternalMqtt"
  }
})");
  const TracklistId list = add_tracklist({add_track("1")});
  const TracklistRowId row = database().tracklist(list)->rows[0].id;
  EXPECT_EQ(call(TracklistMethod{list, MoveRowsParams{{row}, First()}}), "");
  const auto moved = *json::read<json::Value>(std::string_view(client->texts.back()));
  EXPECT_EQ(*moved.find("method")->string(), "moveRows");
  EXPECT_EQ(*moved.find("params")->find("path")->string(), "db/tracklists/" + text(list));
}

TEST_F(ApiCalls, ClientThatComesDuringAChangeMissesNothing) {
  const auto client = std::make_shared<FakeClient>();
  bool has_joined = false;
  audio_common::Tasks tasks(io.get_executor());
  tasks.spawn([](auto& store, auto client, bool& has_joined) -> Task<> {
    co_await store.add_subscriber(client);
    has_joined = true;
  }(store, client, has_joined));
  for (int i = 0; !has_joined; ++i) {  // changes go on while its first text is made
    io.poll_one();
    EXPECT_EQ(call(CreatePlayerInstanceParams{"p" + std::to_string(i), {}}), "");
  }
  EXPECT_EQ(heard(*client), without_nulls(json::value(store.full_state())));
}

TEST_F(ApiCalls, RefusedCallsChangeNothing) {
  const TrackId track = add_track("1");
  const TracklistId nobody{audio_common::random_uuid()};
  EXPECT_EQ(call(CreatePlayerInstanceParams{"a", {}}), "");
  const auto client = subscribe();
  const auto revision = database().revision();
  players.take_commands();

  EXPECT_EQ(call(RemoveTagsParams{{track, TrackId{audio_common::random_uuid()}}, {"t"}}), "ExistingIdRequired");
  EXPECT_EQ(call(TracklistMethod{nobody, RemoveRowsParams()}), "ExistingIdRequired");
  EXPECT_EQ(call(PlayerMethod{"nobody", PlayerStates()}), "ExistingIdRequired");
  EXPECT_EQ(call(CreatePlayerInstanceParams{"a", {}}), "IdAlreadyInUse");
  for (const char* id : {"", "with-hyphen", "\xc3\xa9", "1234567890123456789012345678901"}) {
    EXPECT_EQ(call(CreatePlayerInstanceParams{id, {}}), "InvalidSourceName");
  }
  EXPECT_EQ(client->texts.size(), 1u);
  EXPECT_EQ(database().revision(), revision);
  EXPECT_EQ(players.take_commands(), "");
}

TEST_F(ApiCalls, DeletedSiteLeavesNothing) {
  EXPECT_EQ(call(CreatePlayerInstanceParams{"a", {}}), "");
  EXPECT_EQ(call(SetAllowApiCallsOverExternalMqtt{true}), "");
  EXPECT_TRUE(std::filesystem::exists(folder / "db.json"));
  players.take_commands();
  audio_common::run(io, store.on_site_deleted());
  EXPECT_TRUE(stopped);
  EXPECT_EQ(players.take_commands(), "end a, ");
  EXPECT_EQ(call(SetAllowApiCallsOverExternalMqtt{false}), "");
  audio_common::run(io, store.stop());
  EXPECT_FALSE(std::filesystem::exists(folder / "db.json"));
}

TEST_F(ApiCalls, CapabilitiesGoToTheScheduler) {
  std::vector<Capabilities> told;
  store.set_capabilities_sink([&](Capabilities capabilities) { told.push_back(std::move(capabilities)); });
  EXPECT_TRUE(told.empty());
  store.on_site_id_known("site");
  EXPECT_EQ(call(CreatePlayerInstanceParams{"a", {}}), "");
  const TracklistId list = add_tracklist({});
  store.content_changed({});  // nothing new to schedule
  ASSERT_EQ(told.size(), 3u);
  EXPECT_TRUE(told.back().schedulable_instances.ids.contains("a"));
  EXPECT_TRUE(told.back().interval_states.contains(text(list)));
}

}  // namespace
}  // namespace trackvault::content_store
