// What a change of a class setting means for the volume controllers that clients see. Free of state.
#pragma once

#include <string_view>
#include <vector>

#include "zoa-edge-api/api_clients/rpc/audio_site_client/audio_site.h"
#include "zoa-edge-api/core/api_router/resource_change.h"

namespace zoa_edge_api::volume_controller {

// The topic is "zuzov-idiz/<site>/classSettings/<id>[/<member>]".
Result<std::vector<ResourceChange>> controller_changes(const AudioSite& site, const AudioSiteNotificationBody& change,
                                                       std::string_view topic);

}  // namespace zoa_edge_api::volume_controller
