#include "cuecaster/model/ongoing_state.h"

namespace cuecaster::model {

OngoingActivity describe_activity(std::string_view activity_id, const CapabilitiesByService& services) {
  const std::string id(activity_id);
  for (const auto& [service, capabilities] : services) {
    const auto state = capabilities.interval_states.find(id);
    if (state != capabilities.interval_states.end()) {
      return {id, state->second.type, state->second.nice_name, state->second.owner};
    }
  }
  return {id, IntervalStateType::unknown, std::nullopt, std::nullopt};
}

}  // namespace cuecaster::model
