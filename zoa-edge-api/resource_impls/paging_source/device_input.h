// Switches on what a paging source needs of its device's audio input, after the checkpoints that switch it back.
#pragma once

#include "zoa-edge-api/resource_impls/paging_source/change.h"

namespace zoa_edge_api::paging_source {

Task<Result<>> set_up_input(RequestContext& context, Uuid device, PagingSourceType type);
// At the device that a source moves to. Nothing changes at the one that it leaves.
Task<Result<>> move_input(RequestContext& context, Uuid device, PagingSourceType type);

}  // namespace zoa_edge_api::paging_source
