// The collection "pagingSources". Owned by the router, on the loop's thread.
#pragma once

#include "zoa-edge-api/core/api_router/api_resource.h"
#include "zoa-edge-api/resource_impls/paging_source/change.h"

namespace zoa_edge_api::paging_source {

class PagingSourceResource final : public ApiResource {
 public:
  PagingSourceResource() : ApiResource({.name = "pagingSources", .takes_turns = true}) {}

  Task<Reply> get_instance(RequestContext& context, Uuid id) override;
  Task<Reply> get_collection(RequestContext& context) override;
  Task<Reply> create(RequestContext& context, const RequestBody& body) override;
  Task<Reply> replace(RequestContext& context, Uuid id, const RequestBody& body) override;
  Task<Reply> update(RequestContext& context, Uuid id, const RequestBody& body) override;
  Task<Reply> update_collection(RequestContext& context, const RequestBody& body) override;
  Task<Reply> remove(RequestContext& context, Uuid id) override;

  bool follows(std::string_view collection) const override;
  Task<Outcome> handle_event(RequestContext& context, const AudioSiteNotificationBody& change,
                             std::string_view topic) override;
  Task<Outcome> catch_up(RequestContext& context) override;
  Task<Outcome> cleanup(RequestContext& context) override;
  Task<Result<>> rollback_step(RequestContext& context, std::string_view step) override;

 private:
  template <class Payload, class Flow>
  Task<Reply> change_with(RequestContext& context, const RequestBody& body, Flow flow);

  FollowedSite followed_;
};

}  // namespace zoa_edge_api::paging_source
