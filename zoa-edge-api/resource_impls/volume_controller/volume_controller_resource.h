// "volumeControllers": reads them from the site, sets them through the leader, and tells the WebSocket's clients of
// every change, whoever made it. It keeps nothing, and undoes nothing.
#pragma once

#include "zoa-edge-api/core/api_router/api_resource.h"

namespace zoa_edge_api::volume_controller {

class VolumeControllerResource final : public ApiResource {
 public:
  VolumeControllerResource();

  Task<Reply> get_instance(RequestContext& context, Uuid id) override;
  Task<Reply> get_collection(RequestContext& context) override;
  Task<Reply> update(RequestContext& context, Uuid id, const RequestBody& body) override;

  bool follows(std::string_view collection) const override { return collection == "classSettings"; }
  Task<Outcome> handle_event(RequestContext& context, const AudioSiteNotificationBody& change,
                             std::string_view topic) override;
};

}  // namespace zoa_edge_api::volume_controller
