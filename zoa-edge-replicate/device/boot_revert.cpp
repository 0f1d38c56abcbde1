#include "zoa-edge-replicate/device/boot_revert.h"

#include <unitwarden.h>

#include "glib_support/log.h"
#include "zoa-edge-replicate/device/mix_desk.h"
#include "zoa-edge-replicate/device/service_manager.h"
#include "zoa-edge-replicate/files/config_transaction.h"
#include "zoa-edge-replicate/files/content_stash.h"
#include "zoa-edge-replicate/files/original_files.h"
#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::device {

using namespace glib_support;

void revert_at_boot() {
  files::remove_original_files("in auto revert");
  if (!files::config_transaction_file_exists()) {
    files::remove_stray_flash_stash();
    return;
  }
  if (!files::config_transaction_perform_sequence(files::Sequence::Revert)) {
    return log_error(
        "restore failed on boot. This should be impossible. At this point factory default is the only option.");
  }
  const auto changed = change_source_registrations(files::is_leader() ? Sources::Register : Sources::Unregister);
  if (!changed) return log_error("Could not revert source state. Error: {}", to_string(changed.error()));
  ErrorOut error;
  if (!unitwarden_start_service(broker_unit, error)) log_error("{}", error.message());
}

}  // namespace zoa_edge_replicate::device
