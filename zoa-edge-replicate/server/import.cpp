#include "zoa-edge-replicate/server/import.h"

#include "glib_support/log.h"

namespace zoa_edge_replicate::server {

using namespace glib_support;
using namespace model;
using files::Sequence;
using State = ExportImportState;
using Substate = ExportImportSubstate;

Import::Import(ExportImportStatus& status, device::ServiceManager& manager)
    : status_(status), manager_(manager), steps_(manager) {
  const ImportApplication on_trial = import_on_trial();
  if (has_import_crashed()) {
    log_warning("The service ended in the middle of an import. The old site comes back.");
    status_.enter(State::ImportFailedReverting, Substate::StoppingDezuServices);
    status_.record(AcknowledgeableResult::ImportFailed);
    stop_and_revert(true);
  } else if (on_trial != ImportApplication::None && files::config_transaction_file_exists()) {
    log_info("The import is still on trial.");
    status_.state = State::ImportSuccess;
    status_.import_application = on_trial;
  } else if (on_trial != ImportApplication::None) {
    status_.enter(State::Idle);  // the service ended when it had committed
  }
}

void Import::handle_import_dezu_config(const SharedExchange& exchange) {
  if (status_.state != State::Idle) {
    log_warning("Import called in wrong state. Expected EXPORT_IMPORT_STATE_IDLE (was {})", to_string(status_.state));
  } else if (manager_.state() != ServiceManagerState::Running) {
    log_warning("State transition not allowed: {} to {}.", to_string(manager_.state()),
                to_string(ServiceManagerState::Stopping));
  } else {
    request_.emplace(exchange, status_, manager_, [this] { request_.reset(); });
    return;
  }
  exchange->refuse(SOUP_STATUS_CONFLICT, ErrorReason::InvalidStateTransaction, "Import called in wrong state.");
}

void Import::handle_import_commit(const SharedExchange& exchange) {
  if (!is_on_trial(*exchange, "Commit", "Commit called in invalid state.")) return;
  const auto refuse = [exchange](const char* text) {
    exchange->refuse(SOUP_STATUS_INTERNAL_SERVER_ERROR, ErrorReason::RevertLocalDevice, text);
  };
  const bool runs = steps_.transaction(Sequence::Commit, [this, exchange, refuse](bool committed) {
    if (!committed) {
      log_error("Commit transaction failed.");
      status_.enter(State::ImportSuccess);
      return refuse("Commit transaction failed.");
    }
    status_.enter(State::Idle);
    status_.import_application = ImportApplication::None;
    exchange->answer(SOUP_STATUS_OK);
  });
  if (runs) return status_.enter(State::Committing);
  log_warning("Failed to start import commit transaction.");
  refuse("Failed to start import commit transaction.");
}

void Import::handle_import_revert(Exchange& exchange) {
  // Then a process before this one has begun it. It can't be committed: nobody knows whether its files are whole.
  const bool is_left_over = status_.state == State::Idle && files::config_transaction_file_exists();
  if (!is_left_over && !is_on_trial(exchange, "Revert", "Revert called in wrong state.")) return;
  // It would end with the old site silent for good.
  if (files::config_transaction_misses_card()) {
    return exchange.refuse(SOUP_STATUS_CONFLICT, ErrorReason::InvalidStateTransaction,
                           "The card with the old site's audio is missing.");
  }
  status_.enter(State::ImportReverting, Substate::StoppingDezuServices);
  stop_and_revert(is_left_over);
  exchange.answer(SOUP_STATUS_ACCEPTED);
}

bool Import::is_on_trial(Exchange& exchange, std::string_view request, const std::string& refusal) const {
  if (status_.state == State::ImportSuccess) return true;
  log_warning("{} called in wrong state. Expected EXPORT_IMPORT_SUCCESS (was {})", request, to_string(status_.state));
  exchange.refuse(SOUP_STATUS_CONFLICT, ErrorReason::InvalidStateTransaction, refusal);
  return false;
}

void Import::stop_and_revert(bool is_left_over) {
  steps_.services(device::ServiceAction::StopAll, [this, is_left_over](bool stopped) {
    stopped ? revert_files(is_left_over) : give_up("Failed to stop services on revert.");
  });
}

void Import::revert_files(bool is_left_over) {
  status_.substate = Substate::ImportingFiles;
  const bool runs = steps_.transaction(Sequence::Revert, [this, is_left_over](bool reverted) {
    if (!reverted) return give_up("Failed to perform revert transaction.");
    if (!files::is_leader()) return leave_leader_role();
    is_left_over ? take_leader_role_again() : start_services();
  });
  if (!runs) give_up("Failed to start revert transaction.");
}

// What was left over may have been a change of leader, which takes the sources away.
void Import::take_leader_role_again() {
  steps_.sources(device::Sources::Register, [this](Outcome registered) {
    registered ? start_services() : give_up("Failed to register sources.");
  });
}

void Import::leave_leader_role() {
  steps_.sources(device::Sources::Unregister, [this](Outcome unregistered) {
    if (!unregistered) return give_up("Failed to unregister sources.");
    if (!files::is_follower()) ownership_removal_ = device::remove_ownership_async();
    start_services();
  });
}

void Import::start_services() {
  status_.substate = Substate::StartingDezuServices;
  steps_.services(device::appropriate_start(), [this](bool started) {
    if (!started) return give_up("Failed to start services after revert.");
    status_.enter(State::Idle);
    status_.import_application = ImportApplication::None;
  });
}

// The substate goes on saying where.
void Import::give_up(std::string_view reason) {
  log_error("{}", reason);
  status_.state = State::FatalError;
}

}  // namespace zoa_edge_replicate::server
