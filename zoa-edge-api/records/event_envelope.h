// An event, or one chunk of it, as it travels on the external broker. A plain value.
#pragma once

#include <cstdint>
#include <string>

#include "json/json.h"

namespace zoa_edge_api {

struct EventEnvelope {
  std::string api_version = "1.4";
  std::uint64_t time_stamp = 0;  // milliseconds since 1970
  std::uint64_t number_of_chunks = 1;
  std::uint64_t chunk_number = 1;  // from 1
  std::string payload;
  std::uint32_t sequence_number = 0;  // the same in all chunks of one event
};
constexpr auto describe(json::As<EventEnvelope>) {
  using json::member;
  using E = EventEnvelope;
  return json::record("EventEnvelope", json::open, member("apiVersion", &E::api_version),
                      member("timeStamp", &E::time_stamp), member("numberOfChunks", &E::number_of_chunks),
                      member("chunkNumber", &E::chunk_number), member("payload", &E::payload),
                      member("sequenceNumber", &E::sequence_number));
}

}  // namespace zoa_edge_api
