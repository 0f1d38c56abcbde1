// What the server's connections have in common, whichever version of HTTP they speak. For its own sources only.
#pragma once

#include <boost/asio/generic/stream_protocol.hpp>
#include <optional>
#include <span>
#include <string_view>

#include "audio_common/clock.h"
#include "http/message.h"

namespace http {

using Socket = audio_common::asio::generic::stream_protocol::socket;

inline constexpr std::size_t head_limit = std::size_t{64} << 10;

// One is taken by each request over HTTP/2 that is being answered, on whatever connection: further ones wait.
using Http2Places = audio_common::Channel<std::monostate>;

// Marks the time in which the server waits for its client.
class Waiting {
 public:
  Waiting(std::optional<audio_common::Clock::Steady>& since, const audio_common::Clock& clock) : since_(since) {
    since_ = clock.steady();
  }
  ~Waiting() { since_.reset(); }

 private:
  std::optional<audio_common::Clock::Steady>& since_;
};

// Gives the request its path and query.
void set_target(Request& request, std::string_view target);

// What the reply announces, also to a HEAD request; empty for a status that has no body.
std::optional<std::uint64_t> body_length(const Response& response);

// The part's next bytes, read into the buffer on the pool. Empty when the file fails or ends early.
Task<std::string_view> read_file_step(const FilePart& part, std::uint64_t sent, std::span<char> buffer);

}  // namespace http
