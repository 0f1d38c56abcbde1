// The whole site at a glance: its record, every device with what it carries and could carry, the physical zones and
// the paging sources. The same status answers a read and is the center's event.
#pragma once

#include <string>

#include "zoa-edge-api/core/api_router/api_resource.h"

namespace zoa_edge_api::site_status {

// The event's payload: compact, and without the reply's "apiVersion".
Result<std::string> site_status_event(const AudioSite& site, const DbReader& db);

class SiteStatusResource final : public ApiResource {
 public:
  SiteStatusResource() : ApiResource({.name = "siteStatus"}) {}

  Task<Reply> get_collection(RequestContext& context) override;
};

}  // namespace zoa_edge_api::site_status
