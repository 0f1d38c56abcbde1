// A part of a service's state as a reply. It may have megabytes, and is made on the pool; but one at a time, since
// others need the pool and the memory as well.
#pragma once

#include "http/message.h"
#include "json/pointer.h"

namespace http {

// `snapshot` gives a std::shared_ptr to the state, when it is this request's turn.
template <class Snapshot>
Task<Reply> json_part(const Request& request, Snapshot snapshot, std::string pointer) {
  const auto turn = co_await request.body.turn_for_large_reply();
  auto state = snapshot();
  // The copy ends there, too: with thousands of records that takes its time.
  auto read = [&] { return json::compact_at(*std::exchange(state, nullptr), pointer); };
  auto text = co_await audio_common::blocking(std::move(read));
  if (!text) co_return std::unexpected(Refusal(audio_common::json_pointer_does_not_exist_error(pointer)));
  co_return json_response(std::move(*text));
}

}  // namespace http
