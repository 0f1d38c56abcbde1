// Players on a real socket.
#include "trackvault/content_store/player_link.h"
#include "trackvault/content_store/tests/fixture.h"

namespace trackvault::content_store {
namespace {

class PlayerSocket : public StoreTest {
 protected:
  PlayerSocket() {
    EXPECT_EQ(call(CreatePlayerInstanceParams{"a", {}}), "");
    EXPECT_TRUE(link.listen(folder / "socket"));
    tasks.spawn(link.run());
    players.take_commands();
  }
  void TearDown() override {
    audio_common::run(io, tasks.stop());
    audio_common::run(io, link.stop());
    StoreTest::TearDown();
  }
  void play(std::function<Task<>()> script) { audio_common::run(io, script()); }

  Task<std::shared_ptr<rpc::RpcTransport>> connect() {
    auto stream = co_await audio_common::connect_unix(folder / "socket");
    auto player = std::make_shared<rpc::RpcTransport>(io.get_executor(), std::move(*stream));
    tasks.spawn(player->run());
    co_return player;
  }
  static PlayerToManagerRequest name(const std::string& id) { return DizoSourceName{id}; }

  PlayerLink link{io.get_executor(), store};
  audio_common::Tasks tasks{io.get_executor()};
};

TEST_F(PlayerSocket, AnswersAndListens) {
  schedule({text(add_tracklist({add_track("1")}))});
  play([&]() -> Task<> {
    const auto player = co_await connect();
    players.take_commands();
    EXPECT_TRUE(player->notify(name("a")));
    EXPECT_TRUE(player->notify(PlayerToManagerRequest(TKPlayerEvent(PlayerStatus(player_status::Playing())))));
    const PlayerToManagerRequest question = GetNextParams();
    const auto reply = co_await player->request<std::optional<GetNextReply>>(question);
    EXPECT_EQ(std::get<get_next_reply::File>(**reply).path, "/files/1");
  });
  EXPECT_EQ(players.take_commands(), "play a, ");
  EXPECT_EQ(store.full_state().state.players.at("a").status, PlayerStatus(player_status::Playing()));
}

TEST_F(PlayerSocket, WhoSpeaksOutOfTurnIsCutOff) {
  play([&]() -> Task<> {
    const PlayerToManagerRequest question = GetNextParams();
    const auto nameless = co_await connect();
    EXPECT_TRUE(nameless->notify(question));
    const auto twice = co_await connect();
    EXPECT_TRUE(twice->notify(name("a")));
    EXPECT_TRUE(twice->notify(name("a")));
    for (const auto& player : {nameless, twice}) {
      EXPECT_FALSE(co_await player->next_request());
    }

    const auto proper = co_await connect();  // the others are served as before
    EXPECT_TRUE(proper->notify(name("a")));
    const auto reply = co_await proper->request<std::optional<GetNextReply>>(question);
    EXPECT_FALSE(*reply);
  });
}

}  // namespace
}  // namespace trackvault::content_store
