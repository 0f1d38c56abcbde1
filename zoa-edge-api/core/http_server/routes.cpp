#include "zoa-edge-api/core/http_server/routes.h"

#include "audio_common/logging.h"
#include "json/utf8.h"

namespace zoa_edge_api {

namespace {

using Kind = ResourceOperation::Kind;
using Refused = OperationalApiErrorKind;

constexpr std::string_view log_target = "zoa_dezu_api::http_server";
constexpr std::string_view prefixes[] = {"api/v1.4", "internal"};
// Ten certificates and a site's ids take a tenth. A change waits for its turn with its body, and many may wait.
constexpr std::size_t longest_body = std::size_t{1} << 20;

struct Verb {
  std::string_view method;
  bool on_instance;
  Kind kind;
  bool has_body = false;
};
constexpr Verb verbs[] = {
    {"GET", false, Kind::GetCollection},
    {"POST", false, Kind::Create, true},
    {"PATCH", false, Kind::UpdateCollection, true},
    {"GET", true, Kind::GetInstance},
    {"PUT", true, Kind::Replace, true},
    {"PATCH", true, Kind::Update, true},
    {"DELETE", true, Kind::Delete},
};

bool is_json(const http::Headers& headers) {
  const auto type = http::MediaType::parse(headers.find("Content-Type").value_or(""));
  return type && type->is("application", "json");
}

// The request's parameters are the collection and, for an instance, its id.
Task<Reply> carry_out(ApiRouter& router, http::Request& request) {
  const bool on_instance = request.parameters.size() > 1;
  ApiResource* const resource = router.find(request.parameters[0]);
  if (!resource)
    co_return refusal(Refused::ResourceCollectionNotFound,
                      fmt::format("No collection named {} exists.", json::valid_utf8(request.parameters[0])));
  ResourceOperation operation;
  if (on_instance) {
    const auto id = audio_common::parse_uuid(json::valid_utf8(request.parameters[1]));
    if (!id) co_return refusal(Refused::RequestInvalidEndpoint, "The id is not a UUID: " + id.error().message());
    operation.id = *id;
  }
  const Verb* const verb = std::ranges::find_if(
      verbs, [&](const Verb& one) { return one.method == request.method && one.on_instance == on_instance; });
  if (verb == std::end(verbs))
    co_return refusal(Refused::MethodNotAllowed, fmt::format("The method {} is not allowed here.", request.method));
  operation.kind = verb->kind;

  if (verb->has_body) {
    auto bytes = co_await request.body.read_all(longest_body);
    if (!bytes) co_return refusal(Refused::InvalidPayload, "Could not read the body: " + debug_text(bytes.error()));
    operation.body = {std::move(*bytes), is_json(request.headers), request.headers.find("Minimal-Response") == "yes"};
  }
  co_return co_await router.handle_request(*resource, operation);
}

http::Response error_response(const http::Request& request, const ResponseError& error) {
  // Only the service's own faults are logged: the text about a body that doesn't read may quote a password, and so may
  // a device's answer.
  const auto* const call = std::get_if<CallServiceError>(&error);
  const bool quotes_a_device = call && (call->kind == ErrorKind::ProxyCgiError || !call->errors.empty());
  if (error.status() == 500)
    audio_common::log::error(log_target, "{} {} failed: {}", request.method, request.path,
                             quotes_a_device ? "A device or the leader refused." : error.text());
  return http::json_response(error.body(), error.status());
}

Task<http::Reply> answer(ApiRouter& router, http::Request& request) {
  Reply reply = co_await carry_out(router, request);
  if (!reply) co_return error_response(request, reply.error());
  co_return http::json_response(std::move(*reply), request.method == "POST" ? 201 : 200);
}

Task<http::Reply> invalid_endpoint(http::Request& request) {
  co_return error_response(request, OperationalApiError{Refused::RequestInvalidEndpoint, "Invalid endpoint."});
}

}  // namespace

std::vector<http::Route> routes(ApiRouter& router, http::JsonRpcService& websocket) {
  const auto session = [&websocket](http::WebSocket& socket) { return serve_jsonrpc_websocket(socket, websocket); };
  std::vector<http::Route> all = {{"GET", "ws", [=](http::Request& request) { return upgrade(request, session); }}};
  for (const std::string_view prefix : prefixes) {
    for (const std::string_view rest : {"/{}", "/{}/{}"})
      all.push_back({"*", fmt::format("{}{}", prefix, rest), std::bind_front(answer, std::ref(router))});
  }
  all.push_back({"*", "**", invalid_endpoint});
  return all;
}

}  // namespace zoa_edge_api
