#include "castwarden/model/routing_json.h"

#include <algorithm>
#include <cstring>

#include "castwarden/wirenames/tables.h"
#include "glib_support/log.h"
#include "jansson_support/bus_text.h"

namespace castwarden {

using glib_support::log_warning;
using namespace jansson_support;

namespace {

constexpr std::size_t most_send_streams = 10, most_sinks = 3, longest_word = 31;

const char* profile_name(std::optional<LatencyProfile> profile, const char* otherwise) {
  constexpr std::array names{"normal", "low", "ultra-low"};
  return profile ? names[std::size_t(*profile)] : otherwise;
}

Json netrecv_source(const SourceConfig& source) {
  Json result = object();
  if (source.multicast() && !source.ip_address.empty()) set(result, "Multicast", source.ip_address);
  if (source.port >= lowest_port) set(result, "Port", source.port);
  set(result, "Profile", profile_name(source.latency_profile, "normal"));
  if (!source.srtp_key.empty()) set(result, "SRTP", object("SRTPKey", source.srtp_key));
  set(result, "ExpectRTCP", true);
  set(result, "ValidateSrcId", source.internal());
  set(result, "DoTimeSync", false);
  set(result, "SendRTCP", false);
  set(result, "Enabled", true);
  return result;
}

// The length of a text that is there, but empty or too long.
std::optional<std::size_t> bad_length(const json_t* object, const char* key, std::size_t longest) {
  const auto text = member<std::string_view>(object, key);
  if (text && (text->empty() || text->size() > longest)) return text->size();
  return std::nullopt;
}

bool check_send_stream(json_t* stream) {
  if (json_unpack_ex(stream, nullptr, JSON_VALIDATE_ONLY, "{s?b s?s s?s}", "Enabled", "Name", "Profile") != 0) {
    log_warning("Failed to unpack source, go to next");
    return false;
  }
  if (const std::size_t length = bad_length(stream, "Name", longest_word).value_or(0))
    log_warning("Invalid source name length {}. Ignore name", length);
  if (const auto length = bad_length(stream, "Profile", longest_word))
    log_warning("Invalid source profile length {}. Set to default profile", *length);
  for (std::size_t i = 0; i < most_sinks; ++i)
    if (const auto length = bad_length(json_array_get(json_object_get(stream, "Sinks"), i), "Address", longest_address))
      log_warning("Invalid length on NetsendSource sink address {}, ignore sink", *length);
  if (const auto length = bad_length(json_object_get(stream, "Clock"), "Type", longest_word))
    log_warning("Invalid length on NetsendSource clock type {}, will set clock to default", *length);
  return true;
}

}  // namespace

std::string netrecv_configuration(const Configuration& configuration) {
  Json sources = object(), prio = array();
  for (const SourceConfig& source : configuration.sources) set(sources, source.id.c_str(), netrecv_source(source));
  for (const SourceConfig* const source : configuration.by_prio()) append(prio, source->id);
  Json receiver = object("Sources", std::move(sources), "Prio", std::move(prio), "Clock", object("Type", "system"));
  return dump_for_bus(object(receiver_id, std::move(receiver)).get());
}

std::string netsend_configuration(const Configuration& configuration, std::span<const std::string> stream_ids) {
  const Json streams = object();
  for (const SourceConfig& source : configuration.sources) {
    if (!source.internal() || std::ranges::count(stream_ids, source.id) == 0) continue;
    Json stream = object("Enabled", true, "Sinks", array(object("Port", source.port, "Address", "127.0.0.1")));
    if (configuration.clock_type) set(stream, "Clock", object("Type", api_enum_to_string(*configuration.clock_type)));
    if (!source.label.empty()) set(stream, "Name", source.label);
    set(stream, "Profile", profile_name(source.latency_profile, ""));
    set(streams, source.id.c_str(), std::move(stream));
  }
  return dump_for_bus(streams.get());
}

std::vector<std::string> read_netsend_ids(json_t* streams) {
  std::vector<std::string> ids;
  const char* id;
  json_t* stream;
  json_object_foreach(streams, id, stream) {
    if (ids.size() == most_send_streams) break;
    if (std::strlen(id) > longest_id)
      log_warning("Netsend source ID too long, ignore");
    else if (check_send_stream(stream))
      ids.emplace_back(id);
  }
  return ids;
}

std::optional<SourceState> read_source_state(const json_t* stream) {
  using namespace wirenames;
  const auto status = member<std::string_view>(stream, "Status");
  const auto activeness = member<std::string_view>(stream, "Activeness");
  if (!status || !activeness) return std::nullopt;
  if (status == text_of(StreamState::Playing)) return SourceState::Active;
  const bool held_back = status == text_of(StreamState::Paused) && activeness == text_of(StreamActiveness::Active);
  return held_back ? SourceState::Muted : SourceState::Inactive;
}

}  // namespace castwarden
