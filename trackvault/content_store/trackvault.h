// The store object: the one owner of everything that the store knows while it runs. Clients' calls, the scheduler's
// messages, players' questions and the storage side's findings all end here.
//
// All of it belongs to the loop's thread, which is the store's serial executor: a call that changes something does so
// in one step, without waiting in between, and tells the subscribers before the next step begins. So nobody needs a
// lock, and a player is answered at once whatever else is going on. What does take time (a disk, the bus, the center)
// is waited for behind the step or in a task of its own.
//
// Made by the start-up, which awaits stop() before it lets go of it.
#pragma once

#include <cstdint>
#include <deque>
#include <expected>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <variant>

#include "audio_common/clock.h"
#include "audio_common/task.h"
#include "http/json_rpc.h"
#include "trackvault/content_store/api_call.h"
#include "trackvault/content_store/external_mqtt_link.h"
#include "trackvault/content_store/player_registry.h"
#include "trackvault/content_store/subscribers.h"
#include "trackvault/storage/track_storage.h"
#include "trackvault/tk_shared/capabilities.h"
#include "trackvault/tk_shared/full_state.h"
#include "trackvault/tk_shared/scheduling.h"

namespace trackvault::content_store {

using audio_common::Task;
using storage::Result;

// A message of the scheduler: the complete set of ongoing states, or one trigger.
using SchedulerInput = std::variant<SchedulerStates, TriggerMessage>;

// Takes what the store offers to the scheduler, each time anew and complete. Must not wait.
using CapabilitiesSink = std::function<void(Capabilities)>;

struct TrackFile {
  std::string path;
  std::string filename;  // as the track's sender called it
};

class Trackvault final : public storage::StoreAccess {
 public:
  struct Surroundings {
    storage::MakeTrackStorage make_track_storage;
    PlayerFactory& player_factory;
    std::optional<postwire::PostWireClient> external_link;
    std::function<void()> stop_program;
    std::string database_path = "db.json";
    // The players' states are left there for the server report.
    std::string report_folder = "/run/trackvault/server-report-files/";
    audio_common::Clock& clock = audio_common::system_clock();
  };
  Trackvault(const audio_common::asio::any_io_executor& executor, storage::subsystems::database::LoadedDB content,
             Surroundings surroundings);

  // The players that the database knows.
  void spawn_players();
  // Awaited once, when nobody calls any more: saves what isn't on disk yet.
  Task<> stop();

  // --- the web API
  // Ends when the call has been carried out and the subscribers were told.
  Task<Result<void>> execute_api_call(ApiCall call);
  // A snapshot: cheap to take, and any thread may make JSON of it.
  FullState full_state() const;
  // The client gets the whole state, then every change; the number is for remove_subscriber. Ends when the state has
  // been given to the client, so that no reply can go ahead of it.
  Task<std::uint32_t> add_subscriber(std::shared_ptr<http::Outgoing> client);
  void remove_subscriber(std::uint32_t number);
  Result<TrackFile> track_file_for_download(const TrackId& id) const;
  // Uploads and the center's content go there directly.
  storage::TrackStorage& track_storage() { return *track_storage_; }

  // --- the scheduling link
  // Replaces an earlier one. It is called first when the site id is known.
  void set_capabilities_sink(CapabilitiesSink sink);
  void on_site_id_known(std::string site_id);
  void on_scheduler_trigger(SchedulerInput input);
  // Deletes everything the store has, then ends the program.
  Task<> on_site_deleted();

  // --- player processes
  void on_player_handshake(const std::string& id, std::shared_ptr<rpc::RpcTransport> connection);
  std::optional<GetNextReply> get_next_for_player(const std::string& id);
  void on_player_event(const std::string& id, TKPlayerEvent event);

  // --- the external broker
  Task<> on_external_mqtt_event(postwire::PostWireEvent event);

  // --- the storage side
  storage::FileDB& db() override { return db_; }
  void publish_changes(Changes changes) override { subscribers_.publish_changes(std::move(changes)); }
  void content_changed(Changes changes) override;
  void restart_scheduled_states() override;
  void skip_stored_tracks() override { players_.skip_stored_tracks(); }
  center_rpc::CenterRpcClient* center_rpc_client() override { return external_link_.center_rpc_client(); }

 private:
  Result<void> carry_out(ApiCall call);
  Result<Changes> handle(DbMerge&& call);
  Result<Changes> handle(CreateTracklistParams&& call);
  Result<Changes> handle(CreateStreamParams&& call);
  Result<Changes> handle(CreatePlayerInstanceParams&& call);
  Result<Changes> handle(CreateTriggerActionParams&& call);
  Result<Changes> handle(RemoveTagsParams&& call);
  Result<Changes> handle(SetDefaultProxy&& call);
  Result<Changes> handle(SetAllowApiCallsOverExternalMqtt&& call);
  Result<Changes> handle(RemoveTracklist&& call);
  Result<Changes> handle(RemoveStream&& call);
  Result<Changes> handle(RemovePlayer&& call);
  Result<Changes> handle(RemoveTriggerAction&& call);
  Result<Changes> handle(TracklistMethod&& call);
  Result<Changes> handle(PlayerMethod&& call);
  Result<Changes> handle(MigrateToExternal&&) { return Changes(); }  // is the storage side's

  void publish_schedulable();
  void publish_player_state(const std::string& id, const PlayerState& state);
  Task<> write_states();
  void subscribe_external_api();

  void execute_states();
  void execute_trigger(TriggerMessage message);
  bool is_state_active(const TriggerMessage& trigger) const;

  audio_common::Clock& clock_;
  storage::FileDB db_;
  std::unique_ptr<storage::TrackStorage> track_storage_;
  PlayerFactory& player_factory_;
  PlayerRegistry players_;
  Subscribers subscribers_;
  ExternalMqttLink external_link_;
  CapabilitiesSink capabilities_sink_;
  std::optional<Capabilities> published_capabilities_;
  std::function<void()> stop_program_;

  std::optional<SchedulerStates> saved_states_;  // the last complete set
  // Triggers that came before the state they belong to, oldest first.
  std::deque<std::pair<audio_common::Clock::Steady, TriggerMessage>> pending_triggers_;

  std::string report_folder_;
  std::map<std::string, std::string> unwritten_states_;  // by player: the last one counts
  audio_common::Tasks report_writer_;
};

}  // namespace trackvault::content_store
