// The address of another device comes from outside, and goes into a URL and a command line.
#pragma once

#include <optional>
#include <string>

namespace zoa_edge_replicate::model {

// What stands behind "https://" for a host name or IP address with an optional port; nothing for any other text.
std::optional<std::string> url_authority(const std::string& address);

}  // namespace zoa_edge_replicate::model
