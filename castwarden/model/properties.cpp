#include "castwarden/model/properties.h"

#include <algorithm>

#include "glib_support/log.h"

namespace castwarden {

using glib_support::log_error, glib_support::log_warning;
using namespace jansson_support;

namespace {

using Text = std::optional<std::string_view>;

std::unexpected<Refusal> unreadable() {
  constexpr const char* why = "Failed to parse input data";
  log_error(why);
  return refuse(why);
}

Json data_of(std::string_view request) {
  const auto parsed = parse(request);
  return parsed ? share(json_object_get(parsed->get(), "data")) : nullptr;
}

template <class T>
std::optional<T> value_of(const json_t* data) {
  if constexpr (std::is_enum_v<T>)
    return api_enum_from_string<T>(read<std::string_view>(data));
  else
    return read<T>(data);
}

template <class T>
Checked<> store(const json_t* data, auto& place) {
  const auto value = value_of<T>(data);
  if (!value) return unreadable();
  place = *value;
  return {};
}

template <class T, Checked<> (Configuration::*setter)(SourceConfig&, T)>
Checked<> set_with(Configuration& configuration, SourceConfig& source, const json_t* data) {
  auto value = value_of<T>(data);
  if (!value) return unreadable();
  return (configuration.*setter)(source, std::move(*value));
}

Json or_null(Json value) { return value ? std::move(value) : Json(json_null()); }
Json unless_empty(const std::string& text) { return text.empty() ? nullptr : make(text); }

struct SourceProperty {
  std::string_view name;
  Json (*get)(const SourceConfig&);  // none stands for null
  Checked<> (*set)(Configuration&, SourceConfig&, const json_t* data);
};

const SourceProperty source_properties[]{
    {"ipAddress", [](const SourceConfig& source) { return unless_empty(source.ip_address); },
     set_with<std::string, &Configuration::set_ip_address>},
    {"label", [](const SourceConfig& source) { return unless_empty(source.label); },
     set_with<std::string, &Configuration::set_label>},
    {"port", [](const SourceConfig& source) { return source.port == 0 ? nullptr : make(source.port); },
     set_with<std::int64_t, &Configuration::set_port>},
    {"prio", [](const SourceConfig& source) { return make(source.prio); },
     set_with<std::int64_t, &Configuration::set_prio>},
    {"latencyProfile",
     [](const SourceConfig& source) { return source.internal() ? nullptr : enum_to_json(source.latency_profile); },
     set_with<LatencyProfile, &Configuration::set_latency_profile>},
    {"srtpKey", [](const SourceConfig& source) { return source.srtp_key.empty() ? nullptr : make(masked_key); },
     set_with<std::string, &Configuration::set_srtp_key>},
    {"type", [](const SourceConfig& source) { return enum_to_json(source.type); },
     set_with<SourceType, &Configuration::set_type>},
};

const SourceProperty* source_property(std::string_view name) {
  const auto found = std::ranges::find(source_properties, name, &SourceProperty::name);
  return found == std::end(source_properties) ? nullptr : found;
}

Checked<Text> parse_source_id(std::string_view path) {
  const auto begin = path.find('\'');
  if (begin == path.npos) return Text();
  const auto end = path.find('\'', begin + 1);
  if (end != path.npos) return path.substr(begin + 1, end - begin - 1);
  log_warning("Failed to parse Source ID: Start of ID found, Can't find end of ID");
  return refuse(Refusal::BadPath);
}

// What a path into the sources names. There is a source exactly if there is an id, and no property without one.
struct Place {
  Text id, property;
  const SourceConfig* source = nullptr;
};

Checked<Place> find_place(const Configuration& configuration, std::string_view path) {
  const Checked<Text> id = parse_source_id(path);
  if (!id) return std::unexpected(id.error());
  Place place{.id = *id};
  if (const auto dot = path.find('.'); dot != path.npos) place.property = path.substr(dot + 1);
  if (place.property && !place.id) {
    log_warning("Failed to parse Source property: Property found but no ID, this is a faulty request");
    return refuse(Refusal::BadPath);
  }
  if (place.id && !(place.source = configuration.find_source(*place.id))) return refuse(Refusal::NoSuchSource);
  return place;
}

}  // namespace

Checked<Json> get_property(const Configuration& configuration, std::string_view path) {
  if (path.empty()) return configuration_to_api(configuration);
  if (path == "enabled") return make(configuration.enabled);
  if (path == "audioCodec") return or_null(enum_to_json(configuration.audio_codec));
  if (path == "clock") return object("type", or_null(enum_to_json(configuration.clock_type)));
  if (path == "clock.type") return or_null(enum_to_json(configuration.clock_type));
  if (!path.contains("sources")) return refuse(Refusal::NoSuchProperty);

  const Checked<Place> place = find_place(configuration, path);
  if (!place) return std::unexpected(place.error());
  if (!place->source) return sources_to_json(configuration, Form::Api);
  if (!place->property) return source_to_json(*place->source, Form::Api);
  if (place->property == "id") return make(*place->id);
  const SourceProperty* const property = source_property(*place->property);
  if (!property) return refuse(Refusal::NoSuchProperty);
  return or_null(property->get(*place->source));
}

Checked<> set_property(Configuration& configuration, std::string_view path, std::string_view request) {
  const Json data = data_of(request);
  if (path == "enabled") return store<bool>(data.get(), configuration.enabled);
  if (path == "audioCodec") return store<MulticastCodec>(data.get(), configuration.audio_codec);
  if (path == "clock") return store<ClockType>(json_object_get(data.get(), "type"), configuration.clock_type);
  if (path == "clock.type") return store<ClockType>(data.get(), configuration.clock_type);
  if (!path.contains("sources")) return {};

  const Checked<Place> place = find_place(configuration, path);
  if (!place) return std::unexpected(place.error());
  if (!place->property) return {};
  if (place->source->internal() && place->property != "prio")
    return refuse("Only allowed to modify the prio of internal sources");
  const SourceProperty* const property = source_property(*place->property);
  return property ? property->set(configuration, *configuration.find_exactly(place->source->id), data.get())
                  : Checked<>();
}

Checked<SourceConfig> add_requested_source(Configuration& configuration, std::string_view request) {
  const Json data = data_of(request);
  if (!data) return unreadable();
  SourceConfig candidate = source_from_json(data.get());
  if (!candidate.type || !candidate.latency_profile) return unreadable();
  Checked<SourceConfig> added = configuration.add_source(std::move(candidate));
  if (!added)
    log_warning("Failed to add the source, code: {}, message: {}", int(added.error().code), added.error().message);
  return added;
}

Checked<> remove_named_source(Configuration& configuration, std::string_view path) {
  const Checked<Text> id = parse_source_id(path);
  if (!id) return std::unexpected(id.error());
  return configuration.remove_source(id->value_or(""));
}

}  // namespace castwarden
