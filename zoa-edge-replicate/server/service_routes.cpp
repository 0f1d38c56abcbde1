#include "zoa-edge-replicate/server/service_routes.h"

#include "glib_support/log.h"

namespace zoa_edge_replicate::server {

using namespace glib_support;
using model::BackupRestoreState;
using model::ServiceManagerState;

// After a failed action a stop is the way back to a known state.
void ServiceRoutes::handle_services_stop(const SharedExchange& exchange) {
  if ((manager_.state() != ServiceManagerState::Running && !manager_.last_action_failed()) || steps_.busy()) {
    return refuse_transition(*exchange, to_string(manager_.state()), to_string(ServiceManagerState::Stopping));
  }
  steps_.services(device::ServiceAction::Stop, [exchange](bool stopped) {
    if (stopped) return exchange->answer(SOUP_STATUS_OK);
    log_warning("Failed to stop services.");
    exchange->answer(SOUP_STATUS_INTERNAL_SERVER_ERROR, "text/plain", "Failed to stop services");
  });
}

void ServiceRoutes::handle_services_start(const SharedExchange& exchange) {
  const BackupRestoreState files = backup_restore_.state();
  const bool are_files_sound =
      (files == BackupRestoreState::Idle || files == BackupRestoreState::Upgraded) && !backup_restore_.has_error();
  // An old leader takes back a stop that has failed half way by a start alone.
  const bool may_start = manager_.state() == ServiceManagerState::Stopped ||
                         (manager_.last_action_failed() && files == BackupRestoreState::Idle);
  if (!may_start || !are_files_sound || steps_.busy()) {
    return refuse_transition(*exchange, to_string(manager_.state()), to_string(ServiceManagerState::Starting));
  }
  steps_.services(device::appropriate_start(), [exchange](bool started) {
    if (started) {
      log_info("Services started successfully!");
      return exchange->answer(SOUP_STATUS_OK);
    }
    log_warning("Some services could not start.");
    exchange->answer(SOUP_STATUS_INTERNAL_SERVER_ERROR, "text/plain", "Failed to start services");
  });
}

}  // namespace zoa_edge_replicate::server
