#include "http/refusal.h"

#include <fmt/format.h>

#include "audio_common/logging.h"
#include "http/message.h"

namespace http {

namespace {

using audio_common::ApiError;

constexpr std::string_view log_target = "http::refusal";

const ApiError* api_error(const Refusal& refusal) { return std::get_if<ApiError>(&refusal.cause); }

// The cause that tells the client most. A handler that took the request up knows more about it than a route that
// only says that the request is not for it.
const Refusal* foremost(std::span<const Refusal> refusals) {
  const auto first = [&](auto holds) -> const Refusal* {
    for (const Refusal& refusal : refusals)
      if (holds(refusal)) return &refusal;
    return nullptr;
  };
  const auto is_handlers_error = [](const Refusal& r) { return api_error(r) && !r.is_general; };
  const auto is_file_error = [](const Refusal& r) {
    const auto* rejection = std::get_if<Rejection>(&r.cause);
    return rejection &&
           (rejection->kind == Rejection::Kind::file_open || rejection->kind == Rejection::Kind::file_permission);
  };
  if (const Refusal* refusal = first(is_handlers_error)) return refusal;
  if (const Refusal* refusal = first(is_file_error)) return refusal;
  if (const Refusal* refusal = first(api_error)) return refusal;

  const Refusal* chosen = nullptr;
  for (const Refusal& refusal : refusals)
    if (!chosen || audio_common::goes_before(status(refusal), status(*chosen))) chosen = &refusal;
  return chosen;
}

}  // namespace

unsigned status(const Refusal& refusal) {
  if (const ApiError* error = api_error(refusal)) return codes(error->domain).http_status;
  return std::get<Rejection>(refusal.cause).status();
}

std::string debug_text(const Refusal& refusal) {
  if (const ApiError* error = api_error(refusal)) return debug_text(*error);
  const auto& rejection = std::get<Rejection>(refusal.cause);
  return rejection.kind == Rejection::Kind::not_found ? "Not found" : rejection.body();
}

Response recover_rejection(std::span<const Refusal> refusals) {
  const Refusal* refusal = foremost(refusals);
  if (!refusal) return empty_response(404);
  if (const ApiError* error = api_error(*refusal)) return json_response(http_error_body(*error), status(*refusal));
  const auto& rejection = std::get<Rejection>(refusal->cause);
  if (rejection.kind == Rejection::Kind::unhandled)
    audio_common::log::error(log_target, "unhandled custom rejection, returning 500 response: {}", rejection.detail);
  Response response = empty_response(rejection.status());
  response.body = rejection.body();
  if (response.status != 404) response.headers.set("content-type", "text/plain; charset=utf-8");
  return response;
}

}  // namespace http
