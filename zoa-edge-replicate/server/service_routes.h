// The routes under /services/. Belongs to the main loop.
#pragma once

#include "zoa-edge-replicate/device/steps.h"
#include "zoa-edge-replicate/server/backup_restore.h"

namespace zoa_edge_replicate::server {

class ServiceRoutes {
 public:
  ServiceRoutes(device::ServiceManager& manager, const BackupRestore& backup_restore)
      : manager_(manager), backup_restore_(backup_restore), steps_(manager) {}

  void handle_services_stop(const SharedExchange& exchange);
  void handle_services_start(const SharedExchange& exchange);  // those that fit the device's files

 private:
  device::ServiceManager& manager_;
  const BackupRestore& backup_restore_;
  device::Steps steps_;
};

}  // namespace zoa_edge_replicate::server
