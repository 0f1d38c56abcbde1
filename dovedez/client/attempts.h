// One request and its answer, tried again while that is lost or broken: for the application and the bootloader alike.
#pragma once

#include <functional>

#include "dovedez/client/error.h"
#include "dovedez/protocol/link.h"

namespace dovedez::client {

// The time that so many bits take on the line, and a quarter more; a second where the rate isn't known.
std::chrono::microseconds response_timeout(std::uint64_t bits, std::optional<std::uint32_t> baud_rate,
                                           std::string_view log_target);

enum class Attempt : std::uint8_t { sent, unanswered, broken, failed };

template <class Response>
struct Attempts {
  std::string_view log_target;
  std::chrono::microseconds timeout;
  int count = 6;
  // Answers carry nothing that ties them to their request. What came too late for an earlier one must leave the
  // link before this one is sent, or every answer from then on would be its predecessor's.
  std::function<void()> clear_arrived;
  std::function<bool(const Response&)> is_stale;  // optional: such an answer is passed over, and the wait goes on
  std::function<void(Attempt)> note;              // optional
  bool remembers_send_error = false;              // else a port that takes nothing gives NoResponse
};

// An answer whose status isn't Ok is an error.
template <class Response>
Task<Result<Response>> send_with_retries(protocol::Link& link, Clock& clock, std::string payload,
                                         Attempts<Response> attempts);

}  // namespace dovedez::client
