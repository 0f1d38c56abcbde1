// Why a route did not answer a request. A refused request goes on to the next route; when no route answers it,
// the reasons are combined and one of them becomes the reply.
#pragma once

#include <span>
#include <string>
#include <variant>

#include "audio_common/api_error.h"
#include "audio_common/rejection.h"

namespace http {

using audio_common::Rejection;
struct Response;

struct Refusal {
  Refusal(Rejection::Kind kind, std::string detail = {}) : cause(Rejection{kind, std::move(detail)}) {}
  // So that a handler can pass on the errors of its service: co_return std::unexpected(error).
  Refusal(audio_common::ApiError error) : cause(std::move(error)) {}

  // An API error that only says that the request is none of this route's business. It gives way to the error of
  // any handler that took the request up.
  static Refusal general(audio_common::ApiError error) {
    Refusal refusal(std::move(error));
    refusal.is_general = true;
    return refusal;
  }

  std::variant<Rejection, audio_common::ApiError> cause;
  bool is_general = false;
};

unsigned status(const Refusal& refusal);
std::string debug_text(const Refusal& refusal);  // for log lines

// The reply to a request that every route refused; the refusals stand in the order of the routes.
Response recover_rejection(std::span<const Refusal> refusals);

}  // namespace http
