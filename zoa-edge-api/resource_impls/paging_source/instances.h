// Paging sources as clients see them, put together from their rows and the site. No device is asked here: the SIP
// section is that of sip_details.h. Computes only.
#pragma once

#include "zoa-edge-api/resource_impls/paging_source/db.h"

namespace zoa_edge_api::paging_source {

Result<PagingSourceReadProperties> build_instance(const AudioSite& site, const Row& row);

// One source that the site doesn't show fails the whole, and is named in the log.
void log_unshown(const Row& row, const CallServiceError& why);
Result<PagingSourceCollectionReadProperties> build_collection(const AudioSite& site, const Rows& rows,
                                                              const PagingSourceCollectionData& defaults);
// With the stored defaults, or the built-in ones where those don't read.
Result<PagingSourceCollectionReadProperties> build_collection(const AudioSite& site, const Rows& rows,
                                                              const DbReader& db);
// The same with each instance's "active", as notifications have it.
Result<PagingSourceCollectionReadProperties> build_collection_with_active(const AudioSite& site, const Rows& rows,
                                                                          const DbReader& db);

Destinations destinations_of(const Zone& zone);

}  // namespace zoa_edge_api::paging_source
