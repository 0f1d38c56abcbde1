// The whole content, streams, players and trigger actions.
#include "trackvault/storage/subsystems/database/database.h"

#include <ranges>

#include "trackvault/storage/subsystems/database/changes.h"

namespace trackvault::storage::subsystems::database {

Database::Database(FullDB content) : content_(std::move(content)), revision_(base::next_snapshot()) {
  by_signature_.reserve(content_.tracks.size());
  for (const auto& [id, track] : content_.tracks) note_signature(id, *track);
}

void Database::take_over(Database&& copy) {
  *this = std::move(copy);
  changed();
}

Result<Changes> Database::create_stream(const WebRadioId& id, Stream stream) {
  const std::string id_text = text(id.uuid);
  if (content_.streams.contains(id)) return std::unexpected(id_already_in_use_error(id_text, "streams"));
  Changes changes = {merge_record("streams", id_text, json::value(stream))};
  content_.streams.emplace(id, share(std::move(stream)));
  changed();
  return changes;
}

Changes Database::delete_stream(const WebRadioId& id) {
  if (content_.streams.erase(id)) changed();
  return {delete_record("streams", text(id.uuid))};
}

std::shared_ptr<const Stream> Database::stream(const WebRadioId& id) const { return find(content_.streams, id); }

std::vector<WebRadioId> Database::set_default_proxy(std::optional<Proxy> proxy) {
  if (content_.default_proxy != proxy) {
    content_.default_proxy = std::move(proxy);
    changed();
  }
  std::vector<WebRadioId> users;
  for (const auto& [id, stream] : content_.streams) {
    if (std::holds_alternative<UseDefault>(stream->proxy)) users.push_back(id);
  }
  return users;
}

void Database::set_allow_api_calls_over_external_mqtt(bool allow) {
  if (std::exchange(content_.allow_api_calls_over_external_mqtt, allow) != allow) changed();
}

void Database::insert_player(std::string id, PlayerInstance player) {
  content_.players.insert_or_assign(std::move(id), share(std::move(player)));
  changed();
}

Changes Database::delete_player(const std::string& id) {
  if (content_.players.erase(id)) changed();
  const json::Value gone = json::Object{{"players", json::Object{{id, nullptr}}}};
  return {merge_at_root(json::Object{{"db", gone}, {"state", gone}})};
}

Result<Changes> Database::create_trigger_action(const std::string& id, TriggerAction action) {
  if (content_.trigger_actions.contains(id)) return std::unexpected(id_already_in_use_error(id, "triggerActions"));
  Changes changes = {merge_record("triggerActions", id, json::value(action))};
  content_.trigger_actions.emplace(id, share(std::move(action)));
  changed();
  return changes;
}

Changes Database::delete_trigger_actions(std::string_view comma_separated_ids) {
  json::Object deleted;
  for (const auto piece : std::views::split(comma_separated_ids, ',')) {
    std::string id(piece.begin(), piece.end());
    if (content_.trigger_actions.erase(id)) changed();
    deleted.set(std::move(id), nullptr);
  }
  return {merge_at_root(in_db("triggerActions", std::move(deleted)))};
}

std::shared_ptr<const TriggerAction> Database::trigger_action(std::string_view id) const {
  if (auto action = find(content_.trigger_actions, id)) return action;
  const auto uuid = audio_common::parse_uuid(id);
  if (!uuid) return nullptr;
  for (const auto& [stored_id, action] : content_.trigger_actions) {
    const auto stored_uuid = audio_common::parse_uuid(stored_id);
    if (stored_uuid && *stored_uuid == *uuid) return action;
  }
  return nullptr;
}

}  // namespace trackvault::storage::subsystems::database
