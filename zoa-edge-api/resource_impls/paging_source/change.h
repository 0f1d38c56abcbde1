// What the flows that change paging sources share. They run in the task of their request, which holds the turn; what
// they are given by reference lasts until they have ended.
//
// A flow never undoes anything itself. Before each change of a device or of the site it stores a checkpoint, and at
// the first failure it returns; the router then has the checkpoints replayed, newest first (rollback.h). A checkpoint
// may thus be replayed although its change never happened, and more than once.
#pragma once

#include <optional>
#include <unordered_map>
#include <vector>

#include "zoa-edge-api/core/api_router/request_context.h"
#include "zoa-edge-api/records/rollback.h"
#include "zoa-edge-api/resource_impls/paging_source/db.h"

namespace zoa_edge_api::paging_source {

inline constexpr std::string_view log_target = "zoa_dezu_api::resource_impls::paging_source";
inline constexpr std::string_view instances_path = "pagingSources/instances";
inline constexpr std::string_view availabilities_path = "pagingSourceAvailabilities";

// What following the site leaves for the next time. Owned by the resource; only the holder of the turn uses it.
struct FollowedSite {
  // Of the site whose every source plays, as its committed row says. The notifications of one change name one version
  // of the site, which needs to be read once.
  std::optional<FileStamp> stamp;
  std::unordered_map<Uuid, Uuid> selections;  // that each zone played last: an emptied list doesn't tell
};

struct Change {
  static Result<Change> begin(RequestContext& context, FollowedSite& followed);

  RequestContext& context;
  PendingRows rows;
  FollowedSite& followed;
  // Zones whose SIP account follows after the commit, from where it was when the first of several moves was met.
  std::vector<Uuid> accounts_to_follow = {};
};

// Makes every row say what its zone plays now, and one for each paging zone that has none: others have made it, or it
// is left of a change of ours that could not be undone. A row whose zone is gone goes too.
void follow_paging_zones(Change& change, const AudioSite& site);

// How a flow begins, and goes on after it has waited: others may have changed the site, and the notifications of that
// wait for the turns behind it.
Result<AudioSite> read_site_in_step(Change& change);

// A line that the log gets when the change holds.
void log_after_commit(RequestContext& context, std::string line);

// Name the checkpoint on a line of its own (see task.h).
Task<> save_checkpoint(RequestContext& context, const RollbackParameters& checkpoint);

Task<Result<>> send_batch(RequestContext& context, const Batch& batch);

// Reads the site. A device's SIP source shows there only some time after SIP was switched on: it is waited for, six
// seconds at most. Whether it came is for the caller to see.
Task<Result<AudioSite>> read_site_showing(RequestContext& context, std::optional<Uuid> device, PagingSourceType type);

// Whether a source of that kind may come to the device.
Result<> check_device(const AudioSite& site, const Rows& rows, const Uuid& device, PagingSourceType type);

// Tells what the device can take now; nothing for one that the site lacks.
void add_availability(std::vector<ResourceChange>& changes, PatchOperation kind, const AudioSite& site,
                      const Rows& rows, const std::optional<Uuid>& device);

// All that the site has of a source, to be put back.
undo::RevertUpdatePagingSource present_values(const Row& row, const ZoneChain& chain);

}  // namespace zoa_edge_api::paging_source
