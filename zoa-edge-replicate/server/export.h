// The routes under /export: one request says what is wanted and gets an id, which serves one download. The services
// are stopped while that lasts. It begins with their start where the process before this one has crashed meanwhile.
// Belongs to the main loop.
#pragma once

#include <optional>
#include <string>

#include "zoa-edge-replicate/device/steps.h"
#include "zoa-edge-replicate/server/backup_restore.h"
#include "zoa-edge-replicate/server/status.h"

namespace zoa_edge_replicate::server {

class Export {
 public:
  Export(ExportImportStatus& status, device::ServiceManager& manager, BackupRestore& backup_restore);

  void handle_export_configure(Exchange& exchange);
  void handle_export(const SharedExchange& exchange);

 private:
  struct ExportConfig {
    bool include_audio_files;
    std::string id;
  };

  bool admits(Exchange& exchange, std::string_view operation, const std::string& refusal) const;
  void download(const SharedExchange& exchange);
  void start_services(model::ResultError failure);

  ExportImportStatus& status_;
  BackupRestore& backup_restore_;
  std::optional<ExportConfig> config_;
  device::Steps steps_;
};

}  // namespace zoa_edge_replicate::server
