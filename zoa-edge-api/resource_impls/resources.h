// The API's resources together, and their state as a listener is told it at first. Free of state.
#pragma once

#include <string_view>
#include <vector>

#include "zoa-edge-api/core/api_router/api_router.h"

namespace zoa_edge_api {

ApiRouter::Resources all_resources();

struct StateEntry {
  std::string_view path;
  std::expected<json::Value, std::string> value;  // or why it could not be built
};
std::vector<StateEntry> whole_state(const Result<AudioSite>& site, const DbReader& db);
// Its two parts.
StateEntry volume_state(const Result<AudioSite>& site);
std::vector<StateEntry> paging_state(const Result<AudioSite>& site, const DbReader& db);

Result<std::vector<ActiveState>> active_states(const AudioSite& site, const DbReader& db);

}  // namespace zoa_edge_api
