// Changes the collection's defaults, and with them the sound of every paging source that follows one.
#pragma once

#include "zoa-edge-api/resource_impls/paging_source/change.h"

namespace zoa_edge_api::paging_source {

Task<Result<PagingSourceCollectionReadProperties>> update_defaults(Change& change, PagingSourceCollectionData given);

}  // namespace zoa_edge_api::paging_source
