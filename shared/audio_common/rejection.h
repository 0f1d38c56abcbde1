// Why the HTTP layer itself refuses a request, and what it answers. Errors of the services' own
// making are ApiErrors; these here have a plain text.
#pragma once

#include <cstdint>
#include <string>

namespace audio_common {

struct Rejection {
  enum class Kind : std::uint8_t {
    not_found,
    method_not_allowed,
    invalid_header,  // detail: the header's name
    missing_header,  // detail: the header's name
    missing_cookie,  // detail: the cookie's name
    invalid_query,
    length_required,
    payload_too_large,
    unsupported_media_type,
    file_open,
    file_permission,
    body_read,         // detail: the cause
    body_deserialize,  // detail: the cause
    cors_forbidden,    // detail: "origin not allowed", "request-method not allowed" or "header not allowed"
    missing_upgrade,
    missing_extension,
    body_consumed_twice,
    unhandled,  // detail: what happened; also logged
  } kind = Kind::not_found;
  std::string detail;

  unsigned status() const;
  std::string body() const;  // "text/plain; charset=utf-8"; empty for not_found
};

// Of two routes' refusals by status: whether the second one is answered instead of the first. What
// says least about the request (404, then 405) gives way, then the lower status, then the later route.
bool goes_before(unsigned second_status, unsigned first_status);

}  // namespace audio_common
