#include "castwarden/model/configuration_json.h"

#include "base/files.h"
#include "glib_support/log.h"

namespace castwarden {

using glib_support::log_error, glib_support::log_info, glib_support::log_warning;
using namespace jansson_support;

namespace {

// Older files have capitalised keys.
const json_t* either(const json_t* object, const char* key, const char* older_key) {
  const json_t* const value = json_object_get(object, key);
  return value ? value : json_object_get(object, older_key);
}

std::optional<std::string_view> text(const json_t* object, const char* key, const char* older_key) {
  return read<std::string_view>(either(object, key, older_key));
}

std::string fitting(std::optional<std::string_view> text, bool (*fits)(std::string_view), const char* name) {
  if (!text) return {};
  if (fits(*text)) return std::string(*text);
  log_warning("{} exceeds the maximum length, ignoring", name);
  return {};
}

template <std::size_t bytes>
bool within(std::string_view text) {
  return text.size() <= bytes;
}

int number_within(const json_t* value, int lowest, int highest, const char* name) {
  const std::int64_t number = read<std::int64_t>(value).value_or(0);
  if (number == 0 || (number >= lowest && number <= highest)) return number;
  log_warning("{} is outside of acceptable limit ({}-{}), ignoring", name, lowest, highest);
  return 0;
}

// jansson quotes what stands near the fault, which may be a piece of a key.
std::string_view without_quotation(std::string_view error) { return error.substr(0, error.find(" near '")); }

}  // namespace

SourceConfig source_from_json(const json_t* object) {
  SourceConfig source;
  source.id = fitting(text(object, "id", "Id"), within<longest_id>, "ID");
  if (const auto type = text(object, "type", "Type")) source.type = api_enum_from_string<SourceType>(type);
  source.label = fitting(text(object, "label", "Label"), label_fits, "Label");
  source.ip_address = fitting(text(object, "ipAddress", "IPAddress"), within<longest_address>, "IP Address");
  // However long: without its key the source would be taken as one in the clear.
  source.srtp_key = text(object, "srtpKey", "SRTPKey").value_or("");
  if (const auto profile = text(object, "latencyProfile", "Profile"))
    source.latency_profile = api_enum_from_string<LatencyProfile>(profile);
  else if (source.internal())
    source.latency_profile = LatencyProfile::Low;
  source.port = number_within(either(object, "port", "Port"), lowest_port, highest_port, "Port");
  source.prio = number_within(either(object, "prio", "Prio"), 1, most_sources, "Prio");
  return source;
}

Json source_to_json(const SourceConfig& source, Form form) {
  const bool api = form == Form::Api;
  Json result = object("id", api ? source.public_id() : source.id);
  if (!source.label.empty()) set(result, "label", source.label);
  if (!source.ip_address.empty()) set(result, "ipAddress", source.ip_address);
  if (!source.srtp_key.empty()) set(result, "srtpKey", api ? masked_key : source.srtp_key.c_str());
  set(result, "type", enum_to_json(source.type));
  if (!source.internal()) set(result, "latencyProfile", enum_to_json(source.latency_profile));
  if (source.prio != 0) set(result, "prio", source.prio);
  if (source.port != 0 && !(api && source.internal())) set(result, "port", source.port);
  return result;
}

Json sources_to_json(const Configuration& configuration, Form form) {
  Json sources = array();
  for (const SourceConfig& source : configuration.sources) append(sources, source_to_json(source, form));
  return sources;
}

Json configuration_to_api(const Configuration& configuration) {
  return object("enabled", configuration.enabled, "audioCodec", enum_to_json(configuration.audio_codec), "sources",
                sources_to_json(configuration, Form::Api));
}

std::optional<Configuration> read_configuration(const std::string& path) {
  log_info("Reading config from file");
  const auto file = parse_file(path);
  if (!file) {
    const json_error_t& error = file.error();
    log_error("Failed to load config file:\nError: {}, Source: {}, Line: {}, Column: {}", without_quotation(error.text),
              error.source, error.line, error.column);
    return std::nullopt;
  }
  const json_t* const root = either(file->get(), "rootProps", "RootProps");
  const json_t* const clock = either(file->get(), "clock", "Clock");
  const json_t* const sources = either(file->get(), "sources", "Sources");
  // Sources that are no list would be read as none, and be gone with the next save.
  if (!root || !clock || !json_is_array(sources)) {
    log_error("Failed to read {}", !root ? "root properties" : !clock ? "clock properties" : "sources");
    return std::nullopt;
  }

  Configuration configuration{
      .enabled = json_is_true(either(root, "enabled", "Enabled")),
      .audio_codec = api_enum_from_string<MulticastCodec>(text(root, "audioCodec", "AudioCodec")),
      .clock_type = api_enum_from_string<ClockType>(text(clock, "type", "Type")),
      .sip_prio = number_within(json_object_get(root, "sipPrio"), 1, most_sources, "SIP prio")};
  // One too many is enough for the validation.
  for (std::size_t i = 0; i < json_array_size(sources) && i <= most_sources; ++i)
    configuration.sources.push_back(source_from_json(json_array_get(sources, i)));
  configuration.put_in_order();
  return configuration;
}

bool write_configuration(const Configuration& configuration, const std::string& path) {
  log_info("Writing config to file");
  Json root = object("enabled", configuration.enabled, "audioCodec", enum_to_json(configuration.audio_codec));
  if (configuration.sip_prio != 0) set(root, "sipPrio", configuration.sip_prio);
  const Json file =
      object("rootProps", std::move(root), "clock", object("type", enum_to_json(configuration.clock_type)), "sources",
             sources_to_json(configuration, Form::File));
  if (base::replace_file(path, dump(file.get(), JSON_INDENT(4)), base::FileMode{0600})) return true;
  log_error("Failed to write json to {}", path);
  return false;
}

}  // namespace castwarden
