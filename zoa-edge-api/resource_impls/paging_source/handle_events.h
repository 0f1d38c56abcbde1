// Follows what the leader announces: keeps the rows in step with what others do to the site, and tells clients what
// they can see of it. Our own batches come back here too, after their request has ended. Every notification may be
// stale: it says where to look, and the site file what is so.
#pragma once

#include <string_view>

#include "zoa-edge-api/resource_impls/paging_source/change.h"

namespace zoa_edge_api::paging_source {

bool follows_collection(std::string_view collection);

// The topic is "zuzov-idiz/<site>/<collection>/<record id>", and may go on with "/<member>".
Task<Result<>> handle_site_change(RequestContext& context, FollowedSite& followed,
                                  const AudioSiteNotificationBody& body, std::string_view topic);

// For notifications that were missed: what they would have changed, from the difference between the rows and the site.
Task<Result<>> catch_up_with_site(RequestContext& context, FollowedSite& followed);

}  // namespace zoa_edge_api::paging_source
