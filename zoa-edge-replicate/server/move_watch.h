// A move of the leader that nobody drives any more is taken back, by each device on its own: by either when this
// service has crashed in it, by the new leader when the old one is silent, and by the old one when the new one is gone
// or has given up. Belongs to the main loop.
#pragma once

#include "zoa-edge-replicate/server/backup_restore.h"
#include "zoa-edge-replicate/server/status.h"

namespace zoa_edge_replicate::server {

class MoveWatch {
 public:
  MoveWatch(const ExportImportStatus& export_import, device::ServiceManager& manager,
            change_leader::ChangeLeader& change, BackupRestore& backup_restore);

  // Each request, before it is carried out.
  void notice(const Exchange& request);
  // When the old leader is silent: that one may then lead again without a word.
  bool goes_back_alone() const { return bool(looks_); }

 private:
  void begin();
  bool is_over() const;
  void end();
  void look();
  void ask(const device::Member& new_leader);
  void take_back();

  const ExportImportStatus& export_import_;
  device::ServiceManager& manager_;
  change_leader::ChangeLeader& change_;
  BackupRestore& backup_restore_;
  int silent_looks_ = 0;        // since the other device was last heard of
  glib_support::Source looks_;  // while there is a move
  glib_support::Worker question_;
};

}  // namespace zoa_edge_replicate::server
