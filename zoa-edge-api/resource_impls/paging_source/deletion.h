// Takes a paging source away: its account, its records in the site, its row, its certificates. The device's audio
// parameters and SIP configuration stay as they are. Whatever others have removed of it is no obstacle.
#pragma once

#include "zoa-edge-api/resource_impls/paging_source/change.h"

namespace zoa_edge_api::paging_source {

Task<Result<>> delete_paging_source(Change& change, Uuid id);

// Its two halves, between which a replacement makes the new source. The first gives the row that it was; the second
// takes the site as the whole change has left it.
Task<Result<Row>> remove_paging_source(Change& change, Uuid id, bool is_replaced);
void announce_removal(Change& change, const AudioSite& site, const Row& row);

// A source whose zone is gone. Its device is cleaned after the commit.
void forget(Change& change, const AudioSite& site, const Row& row);

// Forgets the sources that can't play any more because of a record that others have removed; without one those that
// can't for whatever reason. Zones of ours go with them.
Task<Result<>> forget_lost_sources(Change& change, AudioSite site, std::optional<Uuid> removed);

// Takes its account and certificates off the device. Failures are logged.
Task<> clean_device(RequestContext& context, Row row);
// After the commit, when an account may have become another source's.
Task<> clean_former_device(RequestContext& context, Row row);

}  // namespace zoa_edge_api::paging_source
