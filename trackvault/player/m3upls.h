// Finds the address behind a web radio's playlists.
#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "http/client.h"
#include "trackvault/tk_shared/player_messages.h"

namespace trackvault::player::m3upls {

using tk_shared::get_next_reply::Stream;

// The absolute http and https addresses of an M3U or PLS playlist, in its order.
std::vector<std::string> playlist_entries(std::string_view playlist);

// A request with the stream's credentials, and with its proxy or none at all: the environment's don't count.
http::Outbound stream_request(const Stream& stream, std::string url);

struct StationAddress {
  std::string url;
  bool was_asked;  // and answered; its extension says enough of others
};
// Follows playlists to the first address that is none; the error is a text for people.
audio_common::Task<std::expected<StationAddress, std::string>> resolve(http::Client& client, const Stream& stream);

}  // namespace trackvault::player::m3upls
