// Takes a paging source away: its account, its records in the site, its row, its certificates. The device's audio
// parameters and SIP configuration stay as they are.
#pragma once

#include "zoa-edge-api/resource_impls/paging_source/change.h"

namespace zoa_edge_api::paging_source {

// Also one whose device, or whose device's source, has left the site.
Task<Result<>> delete_paging_source(Change& change, Uuid id);

// Its two halves, between which a replacement makes the new source. The first takes the site as it is, the second as
// the whole change has left it.
Task<Result<>> remove_paging_source(Change& change, const AudioSite& site, const Row& row);
void announce_removal(Change& change, const AudioSite& site, const Row& row);

// For a site that is being destroyed: every source's account and certificates leave its device. Failures are logged.
Task<> clean_devices(RequestContext& context, const Rows& rows);

}  // namespace zoa_edge_api::paging_source
