// Changes a paging source, or moves it to another device: the devices, then the site, then its row.
#pragma once

#include "zoa-edge-api/resource_impls/paging_source/change.h"

namespace zoa_edge_api::paging_source {

Task<Result<PagingSourceReadProperties>> update_instance(Change& change, Uuid id, PagingSourceUpdateProperties body,
                                                         bool minimal);

}  // namespace zoa_edge_api::paging_source
