#include "zoa-edge-api/core/api_router/api_resource.h"

namespace zoa_edge_api {

namespace {

struct NullBody {};
constexpr auto describe(json::As<NullBody>) { return json::unit; }

}  // namespace

std::unexpected<ResponseError> ApiResource::invalid_payload(std::string message) const {
  using Failed = std::unexpected<ResponseError>;
  if (traits.operational_errors)
    return Failed(OperationalApiError{OperationalApiErrorKind::InvalidPayload, std::move(message)});
  return Failed(CallServiceError{ErrorKind::RequestPayloadInvalid, std::move(message)});
}

Reply ApiResource::not_supported() const {
  if (traits.operational_errors) return refusal(OperationalApiErrorKind::RequestInvalidEndpoint, "Not supported.");
  return failure(ErrorKind::RequestInvalidEndpoint, "Not supported");
}

Reply ApiResource::not_supported(const RequestBody& body) const {
  if (const auto parsed = parse_body<NullBody>(body); !parsed) return passed_on(parsed);
  return not_supported();
}

Task<Reply> ApiResource::get_instance(RequestContext&, Uuid) { co_return not_supported(); }
Task<Reply> ApiResource::create(RequestContext&, const RequestBody& body) { co_return not_supported(body); }
Task<Reply> ApiResource::replace(RequestContext&, Uuid, const RequestBody& body) { co_return not_supported(body); }
Task<Reply> ApiResource::update(RequestContext&, Uuid, const RequestBody& body) { co_return not_supported(body); }
Task<Reply> ApiResource::update_collection(RequestContext&, const RequestBody& body) { co_return not_supported(body); }
Task<Reply> ApiResource::remove(RequestContext&, Uuid) { co_return not_supported(); }

Task<Outcome> ApiResource::handle_event(RequestContext&, const AudioSiteNotificationBody&, std::string_view) {
  co_return passed_on(not_supported());
}
Task<Outcome> ApiResource::catch_up(RequestContext&) { co_return Outcome(); }
Task<Outcome> ApiResource::cleanup(RequestContext&) { co_return Outcome(); }

Task<Result<>> ApiResource::rollback_step(RequestContext&, std::string_view) {
  co_return internal_error("{} has no rollback steps.", traits.name);
}

}  // namespace zoa_edge_api
