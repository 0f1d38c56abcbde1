// One change of leader, as the old leader drives it: the three sequences block, and run one after the other on a
// worker, while the main loop looks on.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "zoa-edge-replicate/change_leader/transfer.h"
#include "zoa-edge-replicate/device/member_client.h"
#include "zoa-edge-replicate/device/platform_mqtt.h"
#include "zoa-edge-replicate/device/service_manager.h"

namespace zoa_edge_replicate::change_leader {

class Operation {
 public:
  // Without a new leader it is what another process or device has begun: it can only be reverted, on this device alone.
  Operation(device::ServiceManager& manager, device::PlatformMqtt& center, device::Member new_leader = {});

  // Stops at the first failure and leaves the earlier steps in place.
  model::Outcome start();
  model::Outcome commit();  // after a failure on this device alone it can be repeated
  // Undoes as much as start() did, and goes on after failures. This device comes first: the other may be out of reach.
  model::Outcome revert();

  // While no sequence runs.
  bool has_new_leader_committed() const { return has_new_leader_committed_; }
  bool may_have_committed() const { return is_commit_sent_; }
  bool goes_new_leader_back_alone() const { return goes_new_leader_back_alone_; }
  bool is_new_leader_on_trial() const {
    return reached_ >= Substate::NewLeaderStartingDezuServices && !has_new_leader_committed_;
  }

  // Any thread.
  const device::Member& new_leader() const { return new_leader_; }
  model::ChangeLeaderSubstate substate() const { return substate_; }
  std::optional<Progress> progress() const;
  void interrupt_start() { is_interrupted_ = true; }  // it fails at its next step or piece

 private:
  using Substate = model::ChangeLeaderSubstate;
  struct Step {
    Substate substate;  // None: it stays
    std::function<model::Outcome()> run;
    const char* failure;
  };

  model::Outcome take(const Step& step);
  Step remote(Substate substate, const char* path, const char* failure);
  Step stop_local_services();
  Step stop_remote_services();
  Step start_local_services();
  model::Outcome transfer();
  model::Outcome stop_new_leader();
  void set_progress(std::optional<Progress> progress);

  device::ServiceManager& manager_;
  device::PlatformMqtt& center_;
  const device::Member new_leader_;
  std::optional<device::MemberClient> client_;
  Substate reached_ = Substate::OldLeaderStartingDezuServices;  // the last step that start() began, here or elsewhere
  bool goes_new_leader_back_alone_ = false;
  bool is_commit_sent_ = false, has_new_leader_committed_ = false;
  std::atomic<Substate> substate_ = Substate::None;
  std::atomic<bool> is_interrupted_ = false;
  mutable std::mutex progress_mutex_;
  std::optional<Progress> progress_;
};

}  // namespace zoa_edge_replicate::change_leader
