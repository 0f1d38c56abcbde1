// The configuration as the property paths of com.dizo.DeviceConfig1 show it:
//   "", enabled, audioCodec, clock, clock.type, sources, sources['<id>'], sources['<id>'].<property>
// Requests are texts {"data": value}. Nothing here saves, or talks to anybody.
#pragma once

#include "castwarden/model/configuration_json.h"

namespace castwarden {

Checked<Json> get_property(const Configuration& configuration, std::string_view path);

// An unknown path or property changes nothing, and succeeds.
Checked<> set_property(Configuration& configuration, std::string_view path, std::string_view request);

Checked<SourceConfig> add_requested_source(Configuration& configuration, std::string_view request);
Checked<> remove_named_source(Configuration& configuration, std::string_view path);

}  // namespace castwarden
