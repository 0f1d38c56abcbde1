#include "zoa-edge-api/resource_impls/paging_source/db.h"

#include <algorithm>

namespace zoa_edge_api::paging_source {

namespace {

constexpr std::string_view collection_name = "pagingSources";

Result<Row> read_row(const Uuid& id, std::string_view blob) {
  auto data = json::read<PagingSourceDbData>(blob);
  if (!data) return internal_error("The stored paging source {} does not read: {}", text(id), data.error().message());
  return Row{std::move(*data), id};
}

std::string blob_of(const PagingSourceDbData& data) { return json::compact(data); }

// A setting has the values of its plain twin, in the same places, and "default".
template <class Plain, class Setting>
Plain resolved(Setting setting, Plain by_default) {
  return setting == Setting::Default ? by_default : static_cast<Plain>(setting);
}

}  // namespace

Result<Row> get(const DbReader& db, const Uuid& id) {
  const auto blob = db.paging_source_blob(id);
  if (!blob) return passed_on(blob);
  return read_row(id, *blob);
}

Result<Rows> get_all(const DbReader& db) {
  const auto stored = db.paging_source_rows();
  if (!stored) return passed_on(stored);
  Rows rows;
  rows.reserve(stored->size());
  for (const auto& [id, blob] : *stored) {
    auto row = read_row(id, blob);
    if (!row) return passed_on(row);
    rows.push_back(std::move(*row));
  }
  return rows;
}

Result<Row> PendingRows::get(const Uuid& id) const {
  const auto found = std::ranges::find(rows_, id, &Row::id);
  if (found == rows_.end()) return failure(ErrorKind::DatabaseEntryNotFound, "{}", collection_name);
  return *found;
}

std::optional<Row> PendingRows::of_zone(const Uuid& zone) const {
  const auto found = std::ranges::find(rows_, zone, &Row::zone_id);
  return found == rows_.end() ? std::nullopt : std::optional(*found);
}

bool PendingRows::has_given_up(const Uuid& zone) const { return std::ranges::find(given_up_, zone) != given_up_.end(); }

void PendingRows::insert(Row row) {
  writes_.insert_paging_source(row.id, blob_of(row));
  rows_.push_back(std::move(row));
}

void PendingRows::update(const Row& row) {
  writes_.update_paging_source(row.id, blob_of(row));
  std::ranges::replace(rows_, row.id, row, &Row::id);
}

void PendingRows::remove(Uuid id) {
  writes_.delete_paging_source(id);
  const auto removed = std::ranges::find(rows_, id, &Row::id);
  if (removed == rows_.end()) return;
  given_up_.push_back(removed->zone_id);
  rows_.erase(removed);
}

Result<PagingSourceCollectionData> get_collection_defaults(const DbReader& db) {
  const auto row = db.read_collection_blob(collection_name);
  if (!row) return passed_on(row);
  if (!row->blob) return built_in_defaults;
  const auto defaults = json::read<PagingSourceCollectionData>(*row->blob);
  if (!defaults) return internal_error("The stored collection defaults do not read: {}", defaults.error().message());
  return *defaults;
}

Result<PagingSourceCollectionData> update_collection_defaults(DbWriteList& writes, const DbReader& db,
                                                              const PagingSourceCollectionData& given) {
  auto defaults = get_collection_defaults(db);
  if (!defaults) return defaults;
  if (given.default_sound_profile) defaults->default_sound_profile = given.default_sound_profile;
  if (given.default_latency) defaults->default_latency = given.default_latency;
  writes.update_collection(collection_name, json::compact(*defaults));
  return defaults;
}

SoundChoice as_choice(const SoundSettings& sound) {
  SoundChoice choice;
  if (sound.sound_profile) choice.sound_profile = static_cast<SoundProfileSetting>(*sound.sound_profile);
  if (sound.latency) choice.latency = static_cast<LatencySetting>(*sound.latency);
  return choice;
}

SoundChoice sound_choice_of(const Row& row, const ZoneChain& chain) {
  SoundChoice choice = as_choice(sound_settings_of(chain));
  if (row.use_default_sound_profile) choice.sound_profile = SoundProfileSetting::Default;
  if (row.use_default_latency) choice.latency = LatencySetting::Default;
  return choice;
}

Result<SoundSettings> resolve_sound_and_latency(const DbReader& db, const SoundChoice& choice) {
  const auto defaults = get_collection_defaults(db);
  if (!defaults) return passed_on(defaults);
  if (!defaults->default_latency) return missing_default("latency");
  if (!defaults->default_sound_profile) return missing_default("sound_profile");
  return SoundSettings{
      resolved(choice.sound_profile.value_or(SoundProfileSetting::Default), *defaults->default_sound_profile),
      resolved(choice.latency.value_or(LatencySetting::Default), *defaults->default_latency)};
}

Result<SoundSettings> resolve_sound_and_latency_update(const DbReader& db, const SoundChoice& choice) {
  const auto defaults = get_collection_defaults(db);
  if (!defaults) return passed_on(defaults);
  SoundSettings sound;
  if (choice.latency) {
    if (!defaults->default_latency) return missing_default("latency");
    sound.latency = resolved(*choice.latency, *defaults->default_latency);
  }
  if (choice.sound_profile) {
    if (!defaults->default_sound_profile) return missing_default("sound profile");
    sound.sound_profile = resolved(*choice.sound_profile, *defaults->default_sound_profile);
  }
  return sound;
}

std::unexpected<CallServiceError> missing_default(std::string_view what) {
  return failure(ErrorKind::DatabaseEntryNotFound, "Missing collection default {}", what);
}

}  // namespace zoa_edge_api::paging_source
