// The routes under /import/: an upload makes this device the leader of the site in it, on trial until the client
// commits or reverts. Where the process before this one has crashed, it begins with the revert of an unfinished import,
// or goes on with the trial.
// Belongs to the main loop.
#pragma once

#include <optional>

#include "zoa-edge-replicate/server/import_request.h"

namespace zoa_edge_replicate::server {

class Import {
 public:
  Import(ExportImportStatus& status, device::ServiceManager& manager);

  void handle_import_dezu_config(const SharedExchange& exchange);  // before the body
  void handle_import_commit(const SharedExchange& exchange);
  void handle_import_revert(Exchange& exchange);

 private:
  bool is_on_trial(Exchange& exchange, std::string_view request, const std::string& refusal) const;
  void stop_and_revert(bool is_left_over);
  void revert_files(bool is_left_over);
  void take_leader_role_again();
  void leave_leader_role();
  void start_services();
  void give_up(std::string_view reason);

  ExportImportStatus& status_;
  device::ServiceManager& manager_;
  std::optional<ImportRequest> request_;
  glib_support::PendingCall ownership_removal_;
  device::Steps steps_;
};

}  // namespace zoa_edge_replicate::server
