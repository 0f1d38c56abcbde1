// One request that changes several records, or none.
#include "json/merge.h"
#include "trackvault/storage/subsystems/database/changes.h"
#include "trackvault/storage/subsystems/database/database.h"
#include "trackvault/tk_shared/merge_patch.h"

namespace trackvault::storage::subsystems::database {

namespace {

template <class Id, class Patch, class Record>
std::expected<void, ApiError> check_ids(const std::optional<std::map<Id, Patch>>& patches,
                                        const Records<Id, Record>& records, std::string_view collection) {
  if (!patches) return {};
  for (const auto& [id, patch] : *patches) {
    if (!records.contains(id)) {
      return std::unexpected(audio_common::resource_id_not_found_error(id_text(id), collection));
    }
  }
  return {};
}

// The merge patch that makes the second value of the first. A null inside a value can't be said this way; it
// reads as absent to whoever applies the patch.
json::Value patch_between(const json::Value& from, const json::Value& to) {
  if (!from.object() || !to.object()) return to;
  json::Object patch;
  for (const auto& [key, value] : *from.object()) {
    if (!to.find(key)) patch.set(key, nullptr);
  }
  for (const auto& [key, value] : *to.object()) {
    const json::Value* before = from.find(key);
    if (!before)
      patch.set(key, value);
    else if (*before != value)
      patch.set(key, patch_between(*before, value));
  }
  return patch;
}

// The patch that a client applies to get the same result. What the request says is passed on, in the ids' own
// text; nulls that mean "leave it" here would delete there, and are left out.
json::Object client_patch(const TracklistPatch& patch) {
  json::Object members{{"clientData", patch.client_data}};
  if (patch.default_order) members.set("defaultOrder", json::value(*patch.default_order));
  return members;
}
json::Object client_patch(const auto& patch) { return {{"clientData", patch.client_data}}; }

template <class Id, class Patch, class Record>
void apply(std::optional<std::map<Id, Patch>>& patches, Records<Id, Record>& records, std::string_view collection,
           json::Object& applied) {
  if (!patches || patches->empty()) return;
  json::Object members;
  for (auto& [id, patch] : *patches) {
    Record& record = changeable(records.at(id));
    json::merge(record.client_data, patch.client_data);
    if constexpr (std::same_as<Record, Tracklist>) {
      if (patch.default_order) record.default_order = *patch.default_order;
    }
    members.set(id_text(id), client_patch(patch));
  }
  applied.set(std::string(collection), std::move(members));
}

}  // namespace

Result<Merged> Database::merge(const json::Value& body) {
  auto patch = json::read<MergePatch>(body);
  if (!patch) return std::unexpected(audio_common::parse_error(patch.error()));
  if (auto known = check_ids(patch->tracklists, content_.tracklists, "tracklists"); !known) {
    return std::unexpected(std::move(known.error()));
  }
  if (auto known = check_ids(patch->tracks, content_.tracks, "tracks"); !known) {
    return std::unexpected(std::move(known.error()));
  }
  if (auto known = check_ids(patch->players, content_.players, "players"); !known) {
    return std::unexpected(std::move(known.error()));
  }
  if (auto known = check_ids(patch->streams, content_.streams, "streams"); !known) {
    return std::unexpected(std::move(known.error()));
  }

  // A stream's patch applies to its whole JSON form, which must still read as a stream afterwards.
  Streams streams;
  json::Object applied_streams;
  if (!patch->streams) patch->streams.emplace();
  for (const auto& [id, stream_patch] : *patch->streams) {
    const json::Value before = json::value(*content_.streams.at(id));
    json::Value after = before;
    json::merge(after, stream_patch);
    auto stream = json::read<Stream>(after);
    if (!stream) return std::unexpected(audio_common::parse_error(stream.error()));
    // What is stored may differ from what was sent: addresses get their standard form.
    const json::Value stored = json::value(*stream);
    applied_streams.set(text(id.uuid), stored == after ? stream_patch : patch_between(before, stored));
    streams.emplace(id, share(std::move(*stream)));
  }

  Merged merged;
  json::Object applied;
  if (!streams.empty()) applied.set("streams", std::move(applied_streams));
  for (auto& [id, stream] : streams) {
    content_.streams.at(id) = std::move(stream);
    merged.streams.push_back(id);
  }
  apply(patch->tracklists, content_.tracklists, "tracklists", applied);
  apply(patch->tracks, content_.tracks, "tracks", applied);
  apply(patch->players, content_.players, "players", applied);
  if (!applied.empty()) changed();
  merged.changes.push_back({.path = {"db"}, .kind = MergeValue{std::move(applied)}});
  return merged;
}

}  // namespace trackvault::storage::subsystems::database
