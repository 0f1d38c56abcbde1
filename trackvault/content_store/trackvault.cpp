#include "trackvault/content_store/trackvault.h"

#include "audio_common/logging.h"
#include "base/files.h"
#include "trackvault/tk_shared/content_error.h"

namespace trackvault::content_store {

namespace asio = audio_common::asio;
namespace log = audio_common::log;
using namespace std::chrono_literals;

namespace {

constexpr std::string_view log_target = "trackvault::trackvault";

}  // namespace

Trackvault::Trackvault(const audio_common::asio::any_io_executor& executor,
                       storage::subsystems::database::LoadedDB content, Surroundings surroundings)
    : clock_(surroundings.clock),
      db_(executor, std::move(surroundings.database_path), std::move(content), clock_),
      track_storage_(surroundings.make_track_storage(*this)),
      player_factory_(surroundings.player_factory),
      players_(
          db_.database, *track_storage_, player_factory_,
          [this](const std::string& id, const PlayerState& state) { publish_player_state(id, state); }, clock_),
      subscribers_(executor, [this] { return full_state(); }),
      external_link_(std::move(surroundings.external_link), clock_),
      stop_program_(std::move(surroundings.stop_program)),
      report_folder_(std::move(surroundings.report_folder)),
      report_writer_(executor) {}

void Trackvault::spawn_players() {
  for (const auto& [id, player] : db_.database.players()) {
    const auto spawned = players_.spawn(id);
    if (!spawned) log::error(log_target, "Could not spawn player {}: {}", id, spawned.error().message);
  }
}

Task<> Trackvault::stop() {
  co_await report_writer_.wait();
  co_await track_storage_->save_database();
}

FullState Trackvault::full_state() const {
  return {.db = db_.database.content(),
          .device = {track_storage_->location()},
          .state = {players_.states(), track_storage_->track_states()}};
}

Task<std::uint32_t> Trackvault::add_subscriber(std::shared_ptr<http::Outgoing> client) {
  return subscribers_.add(std::move(client));
}
void Trackvault::remove_subscriber(std::uint32_t number) { subscribers_.remove(number); }

Result<TrackFile> Trackvault::track_file_for_download(const TrackId& id) const {
  const auto track = db_.database.track(id);
  if (!track || !track->signature) {
    return std::unexpected(audio_common::resource_id_not_found_error(text(id.uuid), "tracks"));
  }
  auto path = track_storage_->existing_track_file_path(*track->signature);
  if (path) return TrackFile{std::move(*path), track->filename};
  const StorageLocation location = track_storage_->location();
  if (path.error() == storage::TrackFileError::StorageUnavailableAtTheMoment) {
    return std::unexpected(storage_not_available_error(
        "Configured to use external storage but external storage is not available.", location));
  }
  return std::unexpected(storage_available_but_tampered_error(location));
}

void Trackvault::set_capabilities_sink(CapabilitiesSink sink) { capabilities_sink_ = std::move(sink); }

void Trackvault::publish_schedulable() {
  if (!capabilities_sink_) return;
  const auto& database = db_.database;
  Capabilities capabilities{database.player_instances(), database.interval_states(),
                            database.trigger_action_instances()};
  // The scheduler computes everything anew when it hears of them.
  if (capabilities == published_capabilities_) return;
  published_capabilities_ = capabilities;
  capabilities_sink_(capabilities);
  external_link_.publish_schedulable(std::move(capabilities));
}

void Trackvault::on_site_id_known(std::string site_id) {
  external_link_.set_site_id(std::move(site_id));
  published_capabilities_.reset();
  publish_schedulable();
  subscribe_external_api();
  log::info(log_target, "Site id now known. Notifying tasks awaiting site id to continue.");
}

void Trackvault::subscribe_external_api() {
  if (db_.database.allow_api_calls_over_external_mqtt()) return external_link_.subscribe();
  log::info(log_target,
            "Not subscribing to external MQTT API since allow_api_calls_over_external_mqtt is set to false.");
}

Task<> Trackvault::on_site_deleted() {
  // Carried through also when the program is told to end meanwhile: nobody would finish it later.
  co_await asio::this_coro::reset_cancellation_state(asio::disable_cancellation());
  log::info(log_target,
            "Site that owned this trackvault instance was destroyed. Deleting all files owned by this trackvault "
            "instance on all storages including database and audio tracks.");
  for (const auto& [id, state] : players_.states()) players_.remove(id, 10s);
  co_await track_storage_->delete_files();
  co_await db_.delete_files();
  co_await player_factory_.wait(10s);
  co_await asio::this_coro::reset_cancellation_state(asio::enable_terminal_cancellation());
  stop_program_();
}

void Trackvault::on_player_handshake(const std::string& id, std::shared_ptr<rpc::RpcTransport> connection) {
  players_.on_handshake(id, std::move(connection));
}

std::optional<GetNextReply> Trackvault::get_next_for_player(const std::string& id) { return players_.get_next(id); }

void Trackvault::on_player_event(const std::string& id, TKPlayerEvent event) {
  const auto broken = players_.on_event(id, std::move(event));
  if (!broken) return;
  if (auto changes = db_.database.mark_track_broken(*broken)) publish_changes(std::move(*changes));
}

void Trackvault::publish_player_state(const std::string& id, const PlayerState& state) {
  publish_changes({{.path = {"state/players/" + id}, .kind = SetValue{json::value(state)}}});
  unwritten_states_[id] = json::compact(state);
  if (report_writer_.empty()) report_writer_.spawn(write_states());
}

Task<> Trackvault::write_states() {
  while (!unwritten_states_.empty()) {
    const auto state = unwritten_states_.extract(unwritten_states_.begin());
    const std::string path = report_folder_ + state.key() + "_state.json";
    const auto written = co_await audio_common::blocking([&] { return base::replace_file(path, state.mapped()); });
    if (!written) log::warn(log_target, "Failed to create file {}, error: {}", path, written.error().message());
  }
}

Task<> Trackvault::on_external_mqtt_event(postwire::PostWireEvent event) {
  if (const auto* message = std::get_if<postwire::Message>(&event)) {
    if (center_rpc_client()) center_rpc_client()->handle(message->payload);
  } else if (const auto* status = std::get_if<postwire::StatusChanged>(&event)) {
    if (!status->activated) {
      log::info(log_target, "External MQTT connection has been deactivated.");
    } else if (!status->connected) {
      log::info(log_target, "External MQTT connection has been activated but is not (yet) connected.");
    } else {
      log::info(log_target, "Reconnected to external MQTT broker.");
      published_capabilities_.reset();
      publish_schedulable();
    }
  } else {
    // Whoever changed the broker has to allow it anew.
    log::info(log_target, "External MQTT settings changed. Disabling API.");
    co_await execute_api_call(SetAllowApiCallsOverExternalMqtt{false});
  }
}

void Trackvault::content_changed(Changes changes) {
  players_.on_content_changed({});
  publish_schedulable();
  publish_changes(std::move(changes));
}

}  // namespace trackvault::content_store
