// Undoes one change of a device or of the site. A step does no harm where its change never happened, or has been
// undone already. It writes no row, stores no checkpoint and announces nothing.
#pragma once

#include "zoa-edge-api/resource_impls/paging_source/change.h"

namespace zoa_edge_api::paging_source {

Task<Result<>> execute_rollback_step(RequestContext& context, const RollbackParameters& checkpoint);

}  // namespace zoa_edge_api::paging_source
