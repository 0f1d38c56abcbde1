// The state of a change of leader: started, then committed or reverted by the user. Belongs to the main loop.
#pragma once

#include <optional>
#include <string>

#include "glib_support/worker.h"
#include "zoa-edge-replicate/change_leader/operation.h"

namespace zoa_edge_replicate::change_leader {

class ChangeLeader {
 public:
  using State = model::ChangeLeaderState;

  struct Status {
    State state;
    model::ChangeLeaderSubstate substate;
    std::optional<Progress> progress;
    model::ErrorReason error_reason;
    std::string new_leader_address;  // empty when there is none
  };

  ChangeLeader(device::ServiceManager& manager, device::PlatformMqtt& center) : manager_(manager), center_(center) {}
  ~ChangeLeader();  // a start ends at its next step; a commit or revert is finished

  State state() const { return state_; }
  Status status() const;
  // While the user is to decide: it plays until then, also when a step after its start has failed. Else null.
  const device::Member* new_leader_on_trial() const;
  // Of that one.
  bool goes_new_leader_back_alone() const { return operation_->goes_new_leader_back_alone(); }
  bool may_have_committed() const { return operation_ && operation_->may_have_committed(); }

  // False when no thread could be made.
  bool start(device::Member new_leader);  // when idle
  bool commit();                          // when ready to commit
  bool revert();  // when ready to commit, or failed; when idle, it takes back what another process or device has begun

 private:
  bool run(std::string_view name, State meanwhile, model::Outcome (Operation::*sequence)(),
           std::function<void(model::Outcome)> done);
  void fail(model::ErrorReason reason);
  void clear();

  device::ServiceManager& manager_;
  device::PlatformMqtt& center_;
  State state_ = State::Idle;
  model::ErrorReason error_reason_ = model::ErrorReason::None;
  std::optional<Operation> operation_;
  glib_support::Worker worker_;
};

}  // namespace zoa_edge_replicate::change_leader
