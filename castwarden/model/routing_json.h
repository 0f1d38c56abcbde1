// What the audio routing service is told and what it reports, as JSON.
#pragma once

#include "castwarden/model/configuration.h"
#include "jansson_support/jansson_support.h"

namespace castwarden {

inline constexpr const char* receiver_id = "localhw_0";

// The streams that it is to receive, and their ranks.
std::string netrecv_configuration(const Configuration& configuration);

// Those of its send streams that are the device's own sounds, each sent to its source's local port.
std::string netsend_configuration(const Configuration& configuration, std::span<const std::string> stream_ids);

// The ids in its send configuration; whatever is wrong with a stream is logged.
std::vector<std::string> read_netsend_ids(json_t* streams);

// Of one stream in a status report; none where its members are missing.
std::optional<SourceState> read_source_state(const json_t* stream);

}  // namespace castwarden
