// How the store carries out the calls of its API. Each gives what it changed, for the subscribers.
#include "audio_common/logging.h"
#include "trackvault/content_store/trackvault.h"
#include "trackvault/tk_shared/content_error.h"

namespace trackvault::content_store {

using audio_common::resource_id_not_found_error;
using storage::subsystems::database::Database;
using namespace std::chrono_literals;
namespace log = audio_common::log;

namespace {

constexpr std::string_view log_target = "trackvault::trackvault";

void append(Changes& changes, Changes more) { std::ranges::move(more, std::back_inserter(changes)); }

ContentChange set_value(std::string_view path, json::Value value) {
  return {.path = {std::string(path)}, .kind = SetValue{std::move(value)}};
}

// {"players": {id: value}}
json::Value player(const std::string& id, json::Value value) {
  return json::Object{{"players", json::Object{{id, std::move(value)}}}};
}

// The database on disk may be a minute old, but not where a crash would leave it at odds with others: with the players'
// units, with the program that reads this setting from the file, and with the one that forgets a library once it is
// removed. A library that is gone already may still be on disk.
bool has_effects_elsewhere(const ApiCall& call, const Database& database) {
  if (const auto* removal = std::get_if<RemoveTracklist>(&call)) {
    const auto tracklist = database.tracklist(removal->id);
    return !tracklist || tracklist->library;
  }
  return std::holds_alternative<CreatePlayerInstanceParams>(call) || std::holds_alternative<RemovePlayer>(call) ||
         std::holds_alternative<SetAllowApiCallsOverExternalMqtt>(call);
}

// What takes a call back when it can't be saved. What was removed or forbidden stays so until a write succeeds.
std::optional<ApiCall> reverse_of(const ApiCall& call, const Database& database) {
  if (const auto* creation = std::get_if<CreatePlayerInstanceParams>(&call)) return RemovePlayer{creation->id};
  const auto* setting = std::get_if<SetAllowApiCallsOverExternalMqtt>(&call);
  if (setting && setting->allow && !database.allow_api_calls_over_external_mqtt()) {
    return SetAllowApiCallsOverExternalMqtt{false};
  }
  return std::nullopt;
}

}  // namespace

Task<Result<void>> Trackvault::execute_api_call(ApiCall call) {
  if (std::holds_alternative<MigrateToExternal>(call)) {
    co_return co_await track_storage_->migrate_to_external();
  }
  // Trigger actions go before their library, and a crash in between would bring them back for good. But a full disk is
  // for the library's removal to report: that one makes room.
  const bool is_saved_if_possible = std::holds_alternative<RemoveTriggerAction>(call);
  const bool must_be_saved = has_effects_elsewhere(call, db_.database);
  std::optional<ApiCall> reverse = reverse_of(call, db_.database);
  const auto done = carry_out(std::move(call));
  if (!done || !(must_be_saved || is_saved_if_possible)) co_return done;
  const auto saved = co_await track_storage_->save_database();
  if (!saved && reverse) (void)carry_out(std::move(*reverse));
  co_return must_be_saved ? saved : done;
}

Result<void> Trackvault::carry_out(ApiCall call) {
  auto changes = std::visit([this](auto& parameters) { return handle(std::move(parameters)); }, call);
  if (!changes) return std::unexpected(std::move(changes.error()));
  publish_changes(std::move(*changes));
  return {};
}

Result<Changes> Trackvault::handle(DbMerge&& call) {
  auto merged = db_.database.merge(call.patch);
  if (!merged) return std::unexpected(merged.error());
  publish_schedulable();
  if (!merged->streams.empty()) players_.on_content_changed(merged->streams);
  return std::move(merged->changes);
}

Result<Changes> Trackvault::handle(SetDefaultProxy&& call) {
  Changes changes{set_value("db/defaultProxy", json::value(call.proxy))};
  players_.on_content_changed(db_.database.set_default_proxy(std::move(call.proxy)));
  return changes;
}

Result<Changes> Trackvault::handle(SetAllowApiCallsOverExternalMqtt&& call) {
  if (call.allow != db_.database.allow_api_calls_over_external_mqtt()) {
    log::info(log_target, "allow_api_calls_over_external_mqtt changed to {}", call.allow);
    db_.database.set_allow_api_calls_over_external_mqtt(call.allow);
    call.allow ? external_link_.subscribe() : external_link_.unsubscribe();
  }
  return Changes{set_value("db/allowApiCallsOverExternalMqtt", call.allow)};
}

// --- tracklists and tracks

Result<Changes> Trackvault::handle(CreateTracklistParams&& call) {
  auto changes =
      db_.database.create_tracklist(call.id, std::move(call.data), storage::subsystems::database::Rows::from_api);
  if (changes) publish_schedulable();
  return changes;
}

Result<Changes> Trackvault::handle(RemoveTracklist&& call) {
  auto deletion = db_.database.delete_tracklist(call.id);
  append(deletion.changes, track_storage_->remove_tracks(deletion.tracks));
  players_.on_content_changed({});
  publish_schedulable();
  return std::move(deletion.changes);
}

Result<Changes> Trackvault::handle(TracklistMethod&& call) {
  auto editor = db_.database.row_editor(call.id);
  if (!editor) return std::unexpected(resource_id_not_found_error(text(call.id), "tracklists"));
  auto changes = editor->apply(std::move(call.method));
  if (!changes) return changes;
  push_segment(*changes, text(call.id));
  push_segment(*changes, "db/tracklists");
  players_.on_content_changed({});
  return changes;
}

Result<Changes> Trackvault::handle(RemoveTagsParams&& call) {
  auto removed = db_.database.remove_tags(call.tags, call.track_ids);
  if (!removed) return std::unexpected(std::move(removed.error()));
  players_.on_content_changed({});
  append(removed->changes, track_storage_->remove_tracks(removed->tracks));
  return std::move(removed->changes);
}

// --- streams

Result<Changes> Trackvault::handle(CreateStreamParams&& call) {
  auto changes = db_.database.create_stream(call.id, std::move(call.data));
  if (changes) publish_schedulable();
  return changes;
}

Result<Changes> Trackvault::handle(RemoveStream&& call) {
  auto changes = db_.database.delete_stream(call.id);
  players_.on_content_changed({});
  publish_schedulable();
  return changes;
}

// --- players

Result<Changes> Trackvault::handle(CreatePlayerInstanceParams&& call) {
  const auto spawned = players_.spawn(call.id);
  if (!spawned) return std::unexpected(spawned.error());
  json::Value instance = json::value(call.data);
  db_.database.insert_player(call.id, std::move(call.data));
  publish_schedulable();
  return Changes{merge_at_root(json::Object{{"db", player(call.id, std::move(instance))},
                                            {"state", player(call.id, json::value(players_.states().at(call.id)))}})};
}

Result<Changes> Trackvault::handle(RemovePlayer&& call) {
  auto changes = db_.database.delete_player(call.id);
  players_.remove(call.id, 2500ms);
  publish_schedulable();
  return changes;
}

Result<Changes> Trackvault::handle(PlayerMethod&& call) {
  const auto* states = std::get_if<PlayerStates>(&call.method);
  const auto done = states ? players_.set_states(call.id, *states)
                           : players_.handle_trigger(call.id, std::get<HandleTrigger>(call.method));
  if (!done) return std::unexpected(done.error());
  return Changes();  // what the players do next is published when they do it
}

// --- trigger actions

Result<Changes> Trackvault::handle(CreateTriggerActionParams&& call) {
  auto changes = db_.database.create_trigger_action(call.id, std::move(call.data));
  if (changes) publish_schedulable();
  return changes;
}

Result<Changes> Trackvault::handle(RemoveTriggerAction&& call) {
  auto changes = db_.database.delete_trigger_actions(call.ids);
  publish_schedulable();
  return changes;
}

}  // namespace trackvault::content_store
