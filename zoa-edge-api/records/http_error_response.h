// The body with which the scheduler and the content store refuse a request. A plain value.
#pragma once

#include <cstdint>
#include <vector>

#include "audio_common/api_error.h"

namespace zoa_edge_api {

struct HttpErrorResponse {
  std::uint16_t code = 0;
  std::vector<audio_common::GoogleJsonSuberror> errors;  // may be empty
};
constexpr auto describe(json::As<HttpErrorResponse>) {
  return json::record("HttpErrorResponse", json::open, json::member("code", &HttpErrorResponse::code),
                      json::member("errors", &HttpErrorResponse::errors));
}

}  // namespace zoa_edge_api
