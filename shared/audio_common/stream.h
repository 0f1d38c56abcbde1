// A connected byte stream, as the MQTT client and the player link take it. Sockets of any stream
// protocol convert to it: Stream(std::move(accepted)).
#pragma once

#include <boost/asio/generic/stream_protocol.hpp>
#include <expected>
#include <string>

#include "audio_common/task.h"

namespace audio_common {

using Stream = asio::generic::stream_protocol::socket;

// Connects to the UNIX stream socket at the path; the system's error text where that fails.
Task<std::expected<Stream, std::string>> connect_unix(std::string path);

}  // namespace audio_common
