#include "cuecaster/engine/ipc.h"

#include <algorithm>
#include <vector>

#include "audio_common/logging.h"

namespace cuecaster::engine {

using async_mqtt_client::Qos;

static constexpr std::string_view log_target = "cuecaster::ipc";

void Ipc::set_trigger(std::string_view service, const TriggerMessage& trigger) {
  post("set trigger", {fmt::format("{}/trigger", service), json::sorted_pretty(trigger), Qos::exactly_once, false});
}

void Ipc::set_state(std::string_view service, const InstanceStates& state) {
  std::map<std::string, json::Members<ScheduledBy>> in_order;
  for (const auto& [instance, activities] : state) {
    std::vector<const std::pair<const std::string, OngoingBy>*> begun;
    for (const auto& activity : activities) begun.push_back(&activity);
    std::ranges::sort(begun, {}, [](const auto* activity) { return activity->second.order; });
    auto& members = in_order[instance];
    for (const auto* activity : begun) members.emplace_back(activity->first, activity->second.entry);
  }
  post("set state", {fmt::format("{}/state", service), json::pretty(in_order), Qos::at_least_once, true});
}

void Ipc::set_active_source_index(std::optional<std::uint64_t> index) {
  const json::Value leds = json::Object{{"activityIndex", index}};
  post("set active source index", {"zevaLeds", json::pretty(leds), Qos::at_least_once, true});
}

void Ipc::notify_midnight() { post("notify midnight", {"midnight", "{}", Qos::exactly_once, false}); }

void Ipc::post(std::string_view what, IpcMessage message) {
  // A service may be called anything in a configuration, but not everything can be a topic.
  if (message.topic.find_first_of("+#") != std::string::npos) {
    audio_common::log::error(log_target, "Failed to {}. {} is no topic.", what, message.topic);
  } else if (!queue_.try_send(std::move(message))) {
    audio_common::log::error(log_target, "Failed to {}. Queue full.", what);
  }
}

}  // namespace cuecaster::engine
