#include "trackvault/storage/subsystems/database/upgrade.h"

#include <array>
#include <fmt/format.h>
#include <string_view>

#include "audio_common/uuid.h"
#include "trackvault/tk_shared/full_db.h"

namespace trackvault::storage::subsystems::database {

namespace {

using audio_common::UpgradeStep;
using json::Object;
using json::Value;
using Outcome = std::expected<void, std::string>;

std::unexpected<std::string> fault(std::string text) { return std::unexpected(std::move(text)); }

std::expected<Object*, std::string> section(Value& document, std::string_view name) {
  Object* root = document.object();
  Value* members = root ? root->find(name) : nullptr;
  if (members && members->object()) return members->object();
  return fault(fmt::format("No {} object found in database", name));
}

// What a trigger action of this kind holds; a null pointer for one of another kind.
Value* action_content(Value& trigger_action, std::string_view kind) {
  Object* members = trigger_action.object();
  Value* action = members ? members->find("action") : nullptr;
  return action && action->object() ? action->object()->find(kind) : nullptr;
}

std::string track_id(std::string_view signature) { return text(audio_common::named_uuid({}, signature)); }

// Rows named their tracks by signature.
Outcome rename_tracks(Value* rows) {
  if (!rows || !rows->array()) return fault("No array of rows found");
  for (Value& row : *rows->array()) {
    Value* id = row.object() ? row.object()->find("trackId") : nullptr;
    if (!id || !id->string()) return fault("No trackId found in row");
    *id = track_id(*id->string());
  }
  return {};
}

// Tracks get ids of their own in place of their files' signatures.
Outcome give_tracks_ids(Value& document) {
  Object* root = document.object();
  if (!root) return fault("The database is no object");
  Value& tracks = (*root)["tracks"];
  if (!tracks.object()) {
    tracks = nullptr;
    return {};
  }
  std::vector<Object::Member> renamed;
  for (auto& [signature, track] : *tracks.object()) {
    if (!track.object()) return fault(fmt::format("Track {} was not a json object", signature));
    track.object()->set("signature", signature);
    renamed.emplace_back(track_id(signature), std::move(track));
  }
  tracks = Object::from_members(std::move(renamed));
  return {};
}

// The playing order moves from the actions that play a tracklist to the tracklist itself. Where they say
// nothing, or contradict each other, it is linear: without an order the tracklist could not be read.
Outcome move_order(Object& tracklists, Object& trigger_actions) {
  std::vector<Object*> moved_from;
  for (auto& [tracklist_id, tracklist] : tracklists) {
    bool linear = false, shuffle = false;
    for (auto& [action_id, action] : trigger_actions) {
      Value* content = action_content(action, "PlayTracklistSlotThenPause");
      Object* slot = content ? content->object() : nullptr;
      if (!slot) continue;
      constexpr std::string_view missing = "No {} found in PlayTracklistSlotThenPause object of trigger action {}";
      const Value* id = slot->find("id");
      if (!id) return fault(fmt::format(missing, "id", action_id));
      if (id->string() && *id->string() != tracklist_id) continue;
      const Value* order = slot->find("order");
      if (!order) return fault(fmt::format(missing, "order", action_id));
      linear |= *order == Value("Linear");
      shuffle |= *order == Value("Shuffle");
      moved_from.push_back(slot);
    }
    Value& order = (*tracklist.object())["defaultOrder"];
    if (linear != shuffle)
      order = shuffle ? "Shuffle" : "Linear";
    else if (order.is_null())
      order = "Linear";
  }
  for (Object* slot : moved_from) slot->set("order", nullptr);
  return {};
}

Outcome upgrade_v1_to_v2(Value& document) {
  if (auto done = give_tracks_ids(document); !done) return done;
  const auto tracklists = section(document, "tracklists");
  if (!tracklists) return std::unexpected(tracklists.error());
  for (auto& [id, tracklist] : **tracklists) {
    if (!tracklist.object()) return fault(fmt::format("Tracklist {} was not a json object", id));
    if (auto done = rename_tracks(tracklist.object()->find("rows")); !done) return done;
  }
  const auto trigger_actions = section(document, "triggerActions");
  if (!trigger_actions) return std::unexpected(trigger_actions.error());
  for (auto& [id, action] : **trigger_actions) {
    Value* queue = action_content(action, "QueueAndSetPlaying");
    if (!queue) continue;
    if (auto done = rename_tracks(queue->object() ? queue->object()->find("newRows") : nullptr); !done) return done;
  }
  return move_order(**tracklists, **trigger_actions);
}

Outcome upgrade_v2_to_v3(Value& document) {
  if (!document.object()) return fault("The database is no object");
  document.object()->set("allowApiCallsOverExternalMqtt", false);
  return {};
}

Outcome upgrade_v3_to_v4(Value& document) {
  const auto players = section(document, "players");
  if (!players) return std::unexpected(players.error());
  for (auto& [id, player] : **players) {
    if (!player.object()) return fault(fmt::format("Player {} was not a json object", id));
    player.object()->erase("tags");
  }
  return {};
}

Outcome upgrade_v4_to_v5(Value& document) {
  const auto trigger_actions = section(document, "triggerActions");
  if (!trigger_actions) return std::unexpected(trigger_actions.error());
  for (auto& [id, action] : **trigger_actions) {
    Value* content = action_content(action, "PlayTracklistSlotThenPause");
    if (!content) continue;
    Object* slot = content->object();
    if (!slot) return fault("PlayTracklistSlotThenPause variant value is not object");
    slot->erase("order");
    slot->erase("rowId");
    if (Value& number = (*slot)["numberOfTracks"]; number.is_null()) number = 1u;
  }
  return {};
}

Outcome upgrade_v5_to_v6(Value&) { return {}; }

constexpr std::array<UpgradeStep, 5> upgrade_steps = {upgrade_v1_to_v2, upgrade_v2_to_v3, upgrade_v3_to_v4,
                                                      upgrade_v4_to_v5, upgrade_v5_to_v6};
static_assert(upgrade_steps.size() + 1 == tk_shared::FullDB::current_version);

Outcome reads_as_current(const Value& document) {
  const auto content = json::read<tk_shared::FullDB>(document);
  if (!content) return fault(content.error().message());
  return {};
}

}  // namespace

std::expected<void, std::string> upgrade_database(const std::string& path) {
  const auto upgraded = audio_common::upgrade_file({.path = path,
                                                    .steps = upgrade_steps,
                                                    .log_target = "trackvault::upgrade_main",
                                                    .log_text = "Upgrading database from v",
                                                    .check = reads_as_current});
  if (upgraded) return {};
  using Kind = audio_common::UpgradeError::Kind;
  const auto& [kind, text] = upgraded.error();
  if (kind == Kind::write) return std::unexpected(text);
  const std::string_view before = kind == Kind::open    ? "Unable to open database: "
                                  : kind == Kind::parse ? "Failed to parse database: "
                                  : kind == Kind::check ? "The database was unparsable after upgrade: "
                                                        : "";
  return std::unexpected(fmt::format("UpgradeError {{ msg: {} }}", json::compact(fmt::format("{}{}", before, text))));
}

}  // namespace trackvault::storage::subsystems::database
