#include "zoa-edge-replicate/device/boot_revert.h"

#include <thread>
#include <unitwarden.h>

#include "glib_support/log.h"
#include "zoa-edge-replicate/device/mix_desk.h"
#include "zoa-edge-replicate/device/service_manager.h"
#include "zoa-edge-replicate/files/config_transaction.h"
#include "zoa-edge-replicate/files/original_files.h"
#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::device {

using namespace glib_support;

namespace {

constexpr std::chrono::seconds longest_wait_for_card{60};
constexpr std::chrono::milliseconds time_between_looks{250};

// The device's storage service mounts the card when it has found and checked it: no unit can be ordered after that.
void wait_for_card() {
  if (!files::config_transaction_misses_card()) return;
  log_info("Waiting for the card that holds the site's audio.");
  for (auto looks = longest_wait_for_card / time_between_looks; looks > 0; --looks) {
    std::this_thread::sleep_for(time_between_looks);
    if (!files::config_transaction_misses_card()) return;
  }
  log_warning("Reverting without the card.");
}

}  // namespace

void revert_at_boot() {
  files::remove_original_files("in auto revert");
  if (!files::config_transaction_file_exists()) {
    files::config_transaction_remove_leftovers();
    return;
  }
  wait_for_card();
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
