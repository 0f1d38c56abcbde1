// Makes a paging source: its device's input and SIP service, then its records in the site, then its row.
#pragma once

#include "zoa-edge-api/resource_impls/paging_source/change.h"

namespace zoa_edge_api::paging_source {

// With `replaced`, whose removal is part of this change, that removal is announced first.
Task<Result<PagingSourceReadProperties>> create_paging_source(Change& change, Uuid id,
                                                              const PagingSourceCreateProperties& body, bool minimal,
                                                              std::optional<Row> replaced);

// Removes the source of that id, if there is one, and makes the new one under it.
Task<Result<PagingSourceReadProperties>> replace_paging_source(Change& change, Uuid id,
                                                               const PagingSourceCreateProperties& body);

}  // namespace zoa_edge_api::paging_source
