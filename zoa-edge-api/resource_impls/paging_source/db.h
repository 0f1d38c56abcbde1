// What the service stores of its paging sources: a row for each, and the defaults of the collection. Reads see what is
// committed; writes are only queued. On the loop's thread.
#pragma once

#include <optional>
#include <vector>

#include "zoa-edge-api/api_clients/rpc/audio_site_client/batch_patch_paging_source.h"
#include "zoa-edge-api/core/db/db_reader.h"
#include "zoa-edge-api/core/db/db_write_list.h"
#include "zoa-edge-api/records/paging_replies.h"

namespace zoa_edge_api::paging_source {

struct Row : PagingSourceDbData {
  Uuid id;
};
using Rows = std::vector<Row>;

Result<Row> get(const DbReader& db, const Uuid& id);
Result<Rows> get_all(const DbReader& db);  // oldest first

// The rows as they will be when a change has been committed. For the holder of the turn, under whom no row changes.
class PendingRows {
 public:
  PendingRows(Rows committed, DbWriteList& writes) : rows_(std::move(committed)), writes_(writes) {}

  const Rows& all() const { return rows_; }
  Result<Row> get(const Uuid& id) const;
  std::optional<Row> of_zone(const Uuid& zone) const;
  bool has_given_up(const Uuid& zone) const;  // whether this change has removed the zone's row

  void insert(Row row);
  void update(const Row& row);
  void remove(Uuid id);

 private:
  Rows rows_;
  std::vector<Uuid> given_up_;
  DbWriteList& writes_;
};

Result<PagingSourceCollectionData> get_collection_defaults(const DbReader& db);
// What isn't given stays. Gives both as they will be.
Result<PagingSourceCollectionData> update_collection_defaults(DbWriteList& writes, const DbReader& db,
                                                              const PagingSourceCollectionData& given);

// The sound as clients say and see it: either setting may be "default".
struct SoundChoice {
  std::optional<SoundProfileSetting> sound_profile;
  std::optional<LatencySetting> latency;
};
SoundChoice as_choice(const SoundSettings& sound);
// What the site has, or "default" where the row follows the collection.
SoundChoice sound_choice_of(const Row& row, const ZoneChain& chain);

// What the site is to get. For a creation what is absent counts as "default"; for an update it stays absent.
Result<SoundSettings> resolve_sound_and_latency(const DbReader& db, const SoundChoice& choice);
Result<SoundSettings> resolve_sound_and_latency_update(const DbReader& db, const SoundChoice& choice);

// "Missing collection default latency"
std::unexpected<CallServiceError> missing_default(std::string_view what);

}  // namespace zoa_edge_api::paging_source
