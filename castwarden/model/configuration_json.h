// The configuration as JSON: in its file, which holds the keys, and in replies, which don't.
#pragma once

#include "castwarden/model/configuration.h"
#include "jansson_support/jansson_support.h"

namespace castwarden {

using jansson_support::Json;

enum class Form { File, Api };

inline constexpr const char* masked_key = "****";

// Every key is optional. What has a wrong type counts as absent; what doesn't fit is left out with a warning.
SourceConfig source_from_json(const json_t* object);
Json source_to_json(const SourceConfig& source, Form form);
Json sources_to_json(const Configuration& configuration, Form form);
Json configuration_to_api(const Configuration& configuration);

// An enumeration's text; none for an empty one, so that its key is left out.
template <class Enum>
Json enum_to_json(std::optional<Enum> value) {
  return value ? jansson_support::make(api_enum_to_string(*value)) : nullptr;
}

// Both log what goes wrong. What was read has still to be validated.
std::optional<Configuration> read_configuration(const std::string& path);
bool write_configuration(const Configuration& configuration, const std::string& path);

}  // namespace castwarden
