#include "zoa-edge-api/resource_impls/paging_source/defaults.h"

#include "zoa-edge-api/resource_impls/paging_source/instances.h"

namespace zoa_edge_api::paging_source {

namespace {

Task<Result<>> carry_over(Change& change, const PagingSourceCollectionData& given) {
  const auto site = read_site_in_step(change);
  if (!site) co_return passed_on(site);
  Batch batch;
  std::vector<RollbackParameters> checkpoints;
  bool has_followers = false;
  for (const Row& row : change.rows.all()) {
    if (!row.use_default_sound_profile && !row.use_default_latency) continue;
    has_followers = true;
    const auto chain = find_paging_zone_selection_chain(*site, row.zone_id, row.source_type);
    if (!chain) co_return passed_on(chain);
    SoundSettings sound;
    if (row.use_default_sound_profile) sound.sound_profile = given.default_sound_profile;
    if (row.use_default_latency) sound.latency = given.default_latency;
    if (!sound.sound_profile && !sound.latency) continue;
    build_sound_ops(batch, *chain, sound);
    checkpoints.push_back(present_values(row, *chain));
  }
  if (!has_followers) co_return Result<>();
  for (const RollbackParameters& checkpoint : checkpoints) co_await save_checkpoint(change.context, checkpoint);
  co_return co_await send_batch(change.context, batch);
}

}  // namespace

Task<Result<PagingSourceCollectionReadProperties>> update_defaults(Change& change, PagingSourceCollectionData given) {
  RequestContext& context = change.context;
  const auto former = get_collection_defaults(context.db);
  if (!former) co_return passed_on(former);
  const auto defaults = update_collection_defaults(context.writes, context.db, given);
  if (!defaults) co_return passed_on(defaults);
  if (*defaults != *former) {
    const auto carried = co_await carry_over(change, given);
    if (!carried) co_return passed_on(carried);
  }

  const auto site = read_site_in_step(change);
  if (!site) co_return passed_on(site);
  auto collection = build_collection(*site, change.rows.all(), *defaults);
  if (collection) context.notify({ResourceChange::replace("pagingSources", json::value(*defaults))});
  co_return collection;
}

}  // namespace zoa_edge_api::paging_source
