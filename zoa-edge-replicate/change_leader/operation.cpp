#include "zoa-edge-replicate/change_leader/operation.h"

#include "base/at_end.h"
#include "glib_support/log.h"
#include "zoa-edge-replicate/device/leader_info.h"
#include "zoa-edge-replicate/device/mix_desk.h"
#include "zoa-edge-replicate/device/programs.h"
#include "zoa-edge-replicate/files/config_transaction.h"
#include "zoa-edge-replicate/files/file_system.h"
#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::change_leader {

using namespace glib_support;
using namespace device;
using files::Sequence;
using model::ErrorReason;
using model::Outcome;
using model::outcome_of;
using enum model::ChangeLeaderSubstate;

namespace {

auto transaction(Sequence sequence, ErrorReason reason) {
  return [=] { return outcome_of(files::config_transaction_perform_sequence(sequence), reason); };
}

// That of the files which have come back: the old leader's, or a follower's whose site may have listened to it.
Outcome take_role_again() {
  if (files::is_leader()) return change_source_registrations(Sources::Register);
  const Outcome told = notify_followers(LeaderInfo::Publish);
  const Outcome unregistered = change_source_registrations(Sources::Unregister);
  return unregistered ? told : unregistered;
}

}  // namespace

Operation::Operation(ServiceManager& manager, PlatformMqtt& center, Member new_leader)
    : manager_(manager), center_(center), new_leader_(std::move(new_leader)) {}

Outcome Operation::start() {
  client_.emplace(new_leader_);
  const Step steps[] = {
      stop_local_services(),
      {NewLeaderStoppingDezuServices, [this] { return stop_new_leader(); }, "Failed to stop remote services"},
      {BothConcurrentBackupRestoreTransfer, [this] { return transfer(); }, "Failed to transfer data to new leader"},
      remote(NewLeaderUpgradeAndPromoteToLeader, "/restore/upgrade", "Failed to upgrade config and promote new leader"),
      remote(NewLeaderStartingDezuServices, "/services/start", "Failed to start remote services"),
      {OldLeaderBackingUpConfigurations, transaction(Sequence::Begin, ErrorReason::BackupLocalConfigs),
       "Failed to backup local configurations"},
      {OldLeaderDemoteToFollower, [this] { return demote_to_follower(new_leader_.address); },
       "Failed to demote to follower"},
      {OldLeaderNotifyingFollowersAboutNewLeader, [] { return notify_followers(LeaderInfo::Publish); },
       "Failed to direct followers to new leader"},
      {OldLeaderRemovingPlayerSources, [] { return change_source_registrations(Sources::Unregister); },
       "Failed to remove unused sources"},
      {OldLeaderPurgeLeaderOnlyConf, files::purge_leader_conf_files_blocking,
       "Failed to purge leader files from local device"},
      start_local_services(),
  };
  const base::AtEnd no_substate([this] { substate_ = None; });
  for (const Step& step : steps) {
    if (is_interrupted_) return std::unexpected(ErrorReason::UnknownError);
    reached_ = step.substate;
    if (const Outcome outcome = take(step); !outcome) return outcome;
  }
  return {};
}

Outcome Operation::stop_new_leader() {
  if (const Outcome stopped = client_->post("/services/stop"); !stopped) return stopped;
  const auto status = client_->get_status();
  goes_new_leader_back_alone_ = status && status->goes_back_alone;
  return {};
}

Outcome Operation::commit() {
  if (!has_new_leader_committed_) {
    // When it can't be reached, or has gone back, it doesn't commit either.
    const auto status = client_->get_status();
    if (!status) return std::unexpected(status.error());
    if (!status->is_on_trial) return std::unexpected(ErrorReason::InvalidStateTransaction);
    is_commit_sent_ = true;
    const Outcome outcome = take(remote(None, "/restore/commit", "Failed to commit remote device"));
    if (!outcome) return outcome;
    has_new_leader_committed_ = true;
  }
  const Outcome outcome =
      take({None, transaction(Sequence::Commit, ErrorReason::BackupLocalDevice), "Failed to backup local device"});
  if (!outcome) return outcome;
  const auto settings = files::read_json_file(files::site_settings_path);
  if (const auto site_id = jansson_support::member<std::string>(settings.get(), "siteId")) {
    center_.try_notify_committed_blocking(*site_id, new_leader_.address);
  } else {
    log_error("Site settings does not exist or unparseable.");
  }
  return {};
}

Outcome Operation::revert() {
  const bool were_followers_told = reached_ >= OldLeaderNotifyingFollowersAboutNewLeader;
  // Each with the step of start() from which on it is needed, even where that one failed half-way.
  const std::pair<Substate, Step> steps[] = {
      {OldLeaderStartingDezuServices, stop_local_services()},
      {OldLeaderNotifyingFollowersAboutNewLeader,
       {OldLeaderNotifyingFollowersAboutNewLeader, [] { return notify_followers(LeaderInfo::Clear); },
        "Failed to clear leader info topic"}},
      {OldLeaderBackingUpConfigurations,
       {OldLeaderReverting, transaction(Sequence::Revert, ErrorReason::RevertLocalDevice),
        "Failed to revert local device"}},
      {OldLeaderRemovingPlayerSources, {None, take_role_again, "Failed to take the old role"}},
      {OldLeaderStoppingDezuServices, start_local_services()},
      {NewLeaderStartingDezuServices, stop_remote_services()},
      {BothConcurrentBackupRestoreTransfer,
       remote(NewLeaderReverting, were_followers_told ? "/restore/revert?includeFollowers=true" : "/restore/revert",
              "Failed to revert remote device")},
      {NewLeaderStoppingDezuServices,
       remote(NewLeaderStartingDezuServices, "/services/startfollower", "Failed to start remote services")},
  };
  Outcome outcome;
  for (const auto& [needed_from, step] : steps) {
    if (reached_ < needed_from) continue;
    if (const Outcome taken = take(step); !taken) outcome = taken;
    if (!client_ && manager_.last_action_failed()) break;  // the files don't change under services that run
  }
  return outcome;
}

std::optional<Progress> Operation::progress() const {
  const std::lock_guard lock(progress_mutex_);
  return progress_;
}

Outcome Operation::take(const Step& step) {
  if (step.substate != None) substate_ = step.substate;
  const Outcome outcome = step.run();
  if (!outcome) log_error("{}", step.failure);
  return outcome;
}

Operation::Step Operation::remote(Substate substate, const char* path, const char* failure) {
  return {substate, [this, path] { return client_ ? client_->post(path) : Outcome(); }, failure};
}

Operation::Step Operation::stop_local_services() {
  const auto run = [this] { return outcome_of(manager_.perform(ServiceAction::Stop), ErrorReason::StopLocalServices); };
  return {OldLeaderStoppingDezuServices, run, "Failed to stop local services"};
}

Operation::Step Operation::stop_remote_services() {
  return remote(NewLeaderStoppingDezuServices, "/services/stop", "Failed to stop remote services");
}

Operation::Step Operation::start_local_services() {
  // A unit that is slow may end the first start; the second goes on with the others, or nobody would.
  const auto run = [this] {
    const bool started = manager_.perform(appropriate_start()) || manager_.perform(appropriate_start());
    return outcome_of(started, ErrorReason::StartLocalServices);
  };
  return {OldLeaderStartingDezuServices, run, "Failed to start local services"};
}

Outcome Operation::transfer() {
  set_progress(Progress{});
  const bool transferred = transfer_site(*client_, [this](const Progress& progress) {
    set_progress(progress);
    return !is_interrupted_;
  });
  set_progress(std::nullopt);
  return outcome_of(transferred, ErrorReason::UnknownError);
}

void Operation::set_progress(std::optional<Progress> progress) {
  const std::lock_guard lock(progress_mutex_);
  progress_ = progress;
}

}  // namespace zoa_edge_replicate::change_leader
