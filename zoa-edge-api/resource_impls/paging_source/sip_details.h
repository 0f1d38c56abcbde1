// The SIP section of a paging source, as its device reports it. On the loop's thread; what it is given must last until
// it has ended.
#pragma once

#include "zoa-edge-api/api_clients/rpc/audio_site_client/leader_client.h"
#include "zoa-edge-api/resource_impls/paging_source/db.h"

namespace zoa_edge_api::paging_source {

// The reply for one source. A minimal one has no SIP section, and asks no device. The site is read before the task is
// there, and needn't last as long as it.
Task<Result<PagingSourceReadProperties>> build_instance_by_id(LeaderClient& leader, const AudioSite& site,
                                                              const Row& row, bool minimal);

}  // namespace zoa_edge_api::paging_source
