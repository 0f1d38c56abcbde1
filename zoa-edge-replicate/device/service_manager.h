// Stops and starts the site's units and waits until systemd confirms it. Any thread; actions take turns.
#pragma once

#include <atomic>
#include <mutex>

#include "zoa-edge-replicate/model/states.h"

namespace zoa_edge_replicate::device {

enum class ServiceAction {
  Stop,  // the broker keeps running
  StartLeader,
  StartFollowerOrStandalone,
  StopAll,
};

// The start that fits the role which the device's files give it.
ServiceAction appropriate_start();

class ServiceManager {
 public:
  model::ServiceManagerState state() const { return state_; }
  // The state is then still that of the action, "stopping" or "starting".
  bool last_action_failed() const { return failed_; }
  // Also when a unit has not followed: systemd goes on with it, and another start would interrupt the others.
  bool has_started() const {
    return state_ == model::ServiceManagerState::Running || (state_ == model::ServiceManagerState::Starting && failed_);
  }

  // Takes the action's first state at once, for an action that another thread is about to perform.
  void announce(ServiceAction action);
  // Blocks, for half a minute where a unit doesn't follow.
  bool perform(ServiceAction action);

 private:
  std::mutex turn_;
  std::atomic<model::ServiceManagerState> state_ = model::ServiceManagerState::Running;
  std::atomic<bool> failed_ = false;
};

inline constexpr const char* broker_unit = "mosquitto-zuzov-idiz.service";

}  // namespace zoa_edge_replicate::device
