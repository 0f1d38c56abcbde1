// What the scheduler has to tell on the site's local broker, on its way there. The engine posts without waiting; the
// broker's link takes the messages from the queue, also those posted before it existed. Owned by the shared context,
// loop thread only.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "async_mqtt_client/qos.h"
#include "audio_common/task.h"
#include "json/json.h"

namespace cuecaster::engine {

// The schedule entry that makes something happen.
struct ScheduledBy {
  std::string schedule_id;
  std::string schedule_entry_id;

  auto operator<=>(const ScheduledBy&) const = default;
};
constexpr auto describe(json::As<ScheduledBy>) {
  return json::record("StateUpdateParams", json::closed,
                      json::member("scheduleEntryId", &ScheduledBy::schedule_entry_id),
                      json::member("scheduleId", &ScheduledBy::schedule_id));
}

struct OngoingBy {
  ScheduledBy entry;
  std::uint64_t order;  // what began later has a higher one
};

// What is on at one service: schedulable instance, then activity. An instance with nothing on stays, empty.
using InstanceStates = std::map<std::string, std::map<std::string, OngoingBy>>;
using ServiceStates = std::map<std::string, InstanceStates>;

struct TriggerMessage {
  std::string action;
  std::string instance;
  std::string schedule_id;
  std::string schedule_entry_id;
};
constexpr auto describe(json::As<TriggerMessage>) {
  using T = TriggerMessage;
  return json::record("TriggerMessage", json::closed, json::member("action", &T::action),
                      json::member("instance", &T::instance), json::member("scheduleEntryId", &T::schedule_entry_id),
                      json::member("scheduleId", &T::schedule_id));
}

struct IpcMessage {
  std::string topic;  // below the site's scheduling topics
  std::string payload;
  async_mqtt_client::Qos qos;
  bool retain;
};

class Ipc {
 public:
  static constexpr std::size_t capacity = 1001;

  explicit Ipc(const audio_common::asio::any_io_executor& executor) : queue_(executor, capacity) {}

  // What the full queue refuses is logged and lost.
  void set_trigger(std::string_view service, const TriggerMessage& trigger);
  // In the place of all that it had before. The activities of an instance stand in the order in which they began: to a
  // service that has just started all of them are new.
  void set_state(std::string_view service, const InstanceStates& state);
  void set_active_source_index(std::optional<std::uint64_t> index);
  void notify_midnight();

  audio_common::Channel<IpcMessage>& queue() { return queue_; }

 private:
  void post(std::string_view what, IpcMessage message);

  audio_common::Channel<IpcMessage> queue_;
};

}  // namespace cuecaster::engine
