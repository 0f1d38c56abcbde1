// "targets": what audio can be addressed to. The site's devices, each with a traffic light, and its physical zones.
#pragma once

#include "zoa-edge-api/core/api_router/api_resource.h"

namespace zoa_edge_api::target {

class TargetResource final : public ApiResource {
 public:
  TargetResource() : ApiResource({.name = "targets", .operational_errors = true}) {}

  Task<Reply> get_instance(RequestContext& context, Uuid id) override;
  Task<Reply> get_collection(RequestContext& context) override;
};

}  // namespace zoa_edge_api::target
