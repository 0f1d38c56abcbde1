// A store whose files are names in a set, and whose players write down what they are told.
#pragma once

#include <set>

#include "audio_common/tests/manual_clock.h"
#include "audio_common/tests/support.h"
#include "trackvault/content_store/trackvault.h"

namespace trackvault::content_store {

namespace upload_dir = storage::upload_dir;

class FakeStorage final : public storage::TrackStorage {
 public:
  explicit FakeStorage(storage::StoreAccess& store) : store(store) {}

  storage::StoreAccess& store;
  std::set<std::string> files;  // by signature
  bool has_card = true;
  TrackStates states;

  Task<> open() override { co_return; }
  Task<> run() override { co_return; }
  StorageLocation location() const override { return StorageLocation::External; }
  bool is_available() const override { return has_card; }
  const TrackStates& track_states() const override { return states; }
  std::expected<std::string, storage::TrackFileError> existing_track_file_path(std::string_view name) const override {
    if (files.contains(std::string(name))) return "/files/" + std::string(name);
    return std::unexpected(storage::TrackFileError::StorageAvailableButFileDoesNotExist);
  }
  Changes remove_tracks(const std::vector<storage::DeletedTrack>& tracks) override {
    for (const auto& track : tracks) files.erase(track.signature.value_or(""));
    return {};
  }
  Task<Result<void>> save_database() override {
    const auto saved = co_await store.db().sync();
    co_return saved ? Result<void>() : std::unexpected(io_error(saved.error().message()));
  }
  storage::UploadDirResult prepare_upload(std::uint64_t) override { return upload_dir::NoStorage(); }
  void release_reserved_space(std::uint64_t) override {}
  Task<Result<std::vector<storage::UploadedTrack>>> add_tracks(std::vector<storage::UploadedFile>) override {
    co_return std::vector<storage::UploadedTrack>();
  }
  Task<Result<void>> migrate_to_external() override { co_return Result<void>(); }
  Task<Result<void>> sync_center_content(CenterContent, http::Caller&) override { co_return Result<void>(); }
  Task<> delete_files() override {
    files.clear();
    co_return;
  }
};

class FakePlayers final : public PlayerFactory {
 public:
  std::string commands;  // "play a, skip a, "

  std::unique_ptr<Player> create(const std::string& id) override { return std::make_unique<FakePlayer>(*this, id); }
  void remove(const std::string& id, std::chrono::milliseconds) override { commands += "end " + id + ", "; }
  Task<> wait(std::chrono::seconds) override { co_return; }
  Task<> stop_all() override { co_return; }
  std::string take_commands() { return std::exchange(commands, ""); }

 private:
  struct FakePlayer final : Player {
    FakePlayer(FakePlayers& all, std::string id) : all(all), id(std::move(id)) {}
    void attach(std::shared_ptr<rpc::RpcTransport>) override {}
    void play() override { all.commands += "play " + id + ", "; }
    void stop() override { all.commands += "stop " + id + ", "; }
    void force_next() override { all.commands += "skip " + id + ", "; }
    FakePlayers& all;
    std::string id;
  };
};

class FakeClient final : public http::Outgoing {
 public:
  std::vector<std::string> texts;
  std::vector<Text> unread;  // over a slow line
  using Outgoing::send;
  bool send(Pieces message) override {
    texts.push_back(*message.front());
    unread.push_back(message.front());
    return true;
  }
};

class StoreTest : public testing::Test {
 protected:
  void TearDown() override { audio_common::run(io, store.stop()); }

  template <class T>
  std::string call(T parameters) {  // the error's reason, or ""
    std::string reason;
    audio_common::run(io, [&]() -> Task<> {
      const auto result = co_await store.execute_api_call(ApiCall(std::move(parameters)));
      if (!result) reason = result.error().reason;
    }());
    return reason;
  }

  TrackId add_track(const std::string& name, std::initializer_list<std::string> tags = {"t"}) {
    files().files.insert(name);
    return database().add_track({}, {.filename = name, .tags = tags, .signature = name}).id;
  }
  TracklistId add_tracklist(std::vector<TrackId> tracks, TracklistOrder order = TracklistOrder::Linear) {
    Tracklist tracklist{.tags = {"t"}, .default_order = order};
    for (const TrackId& track : tracks) tracklist.rows.push_back({.track_id = track});
    const TracklistId id{audio_common::random_uuid()};
    EXPECT_EQ(call(CreateTracklistParams{id, std::move(tracklist)}), "");
    return id;
  }
  // These activities are the player's ongoing ones, and began in this order.
  void schedule(const std::vector<std::string>& activities, const std::string& player = "a") {
    PlayerStates states;
    for (const std::string& id : activities) states.emplace_back(id, StateUpdateParams{{"schedule"}, {"entry"}});
    store.on_scheduler_trigger(SchedulerStates{{player, states}});
  }
  // The file's name, the stream's address, the error, or "-".
  std::string next(const std::string& player = "a") {
    const auto reply = store.get_next_for_player(player);
    if (!reply) return "-";
    if (const auto* file = std::get_if<get_next_reply::File>(&*reply)) return file->path.substr(7);
    if (const auto* stream = std::get_if<get_next_reply::Stream>(&*reply)) return stream->url.url.text();
    return *json::value(std::get<get_next_reply::ReportError>(*reply).reason).string();
  }
  std::string next(int count) {
    std::string names;
    while (count-- > 0) names += next() + " ";
    return names;
  }

  Database& database() { return store.db().database; }
  FakeStorage& files() { return static_cast<FakeStorage&>(store.track_storage()); }

  audio_common::asio::io_context io{1};
  audio_common::TemporaryDirectory folder;
  audio_common::ManualClock clock{io.get_executor(), {}};
  FakePlayers players;
  bool stopped = false;
  Trackvault store{
      io.get_executor(),
      {.content = FullDB::fresh()},
      {.make_track_storage = [](storage::StoreAccess& store) { return std::make_unique<FakeStorage>(store); },
       .player_factory = players,
       .external_link = {},
       .stop_program = [this] { stopped = true; },
       .database_path = folder / "db.json",
       .report_folder = folder / "",
       .clock = clock}};
};

}  // namespace trackvault::content_store
