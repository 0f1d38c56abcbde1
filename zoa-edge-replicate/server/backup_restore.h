// The routes under /backup/ and /restore/, and their state. With the latter the old leader makes this device the new
// one: start, upgrade, then commit or revert. Belongs to the main loop.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "zoa-edge-replicate/device/steps.h"
#include "zoa-edge-replicate/files/restore.h"
#include "zoa-edge-replicate/server/download.h"

namespace zoa_edge_replicate::server {

class BackupRestore {
 public:
  using State = model::BackupRestoreState;

  explicit BackupRestore(device::ServiceManager& manager) : manager_(manager), steps_(manager) {}

  State state() const { return state_; }
  // Then only a revert is accepted, in any state.
  bool has_error() const { return error_.has_value(); }
  bool is_busy() const { return steps_.busy() || download_ || restore_; }
  // While it isn't busy, and where its files are nobody's any more or are reverted by others.
  void forget();
  // Set while this device is on trial as the new leader.
  const std::optional<std::string>& old_leader_address() const { return old_leader_address_; }

  void handle_backup_start(const SharedExchange& exchange);
  void handle_restore_start(const SharedExchange& exchange);  // before the body
  void handle_restore_upgrade(const SharedExchange& exchange);
  void handle_restore_revert(const SharedExchange& exchange);
  void handle_restore_commit(const SharedExchange& exchange);

  // The services must be stopped. `done` tells whether the client got all of it.
  void start_backup(const SharedExchange& exchange, files::WithContent content, files::WithSettings settings,
                    std::function<void(bool)> done);

 private:
  bool is_stopped_in(State state) const;
  void refuse(Exchange& exchange, State wanted) const;
  void fail(Exchange& exchange, const std::string& error);
  void receive_archive(const SharedExchange& exchange);
  void take_chunk(Exchange& exchange, std::string_view chunk);
  void take_end_of_body(Exchange& exchange);
  void lose_client(Exchange& exchange);
  void answer_restore(Exchange& exchange);
  void take_leader_role(const SharedExchange& exchange);
  void revert(const SharedExchange& exchange);
  void leave_leader_role(const SharedExchange& exchange);

  device::ServiceManager& manager_;
  State state_ = State::Idle;
  std::optional<std::string> error_;
  std::optional<std::string> old_leader_address_;
  std::optional<Download> download_;
  std::optional<files::Restore> restore_;
  device::Steps steps_;
};

}  // namespace zoa_edge_replicate::server
