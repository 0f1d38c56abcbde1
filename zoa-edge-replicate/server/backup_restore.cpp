#include "zoa-edge-replicate/server/backup_restore.h"

#include "glib_support/log.h"

namespace zoa_edge_replicate::server {

using namespace glib_support;
using device::LeaderInfo;
using device::Sources;
using files::Restore;
using files::Sequence;
using model::Outcome;
using model::ServiceManagerState;

void BackupRestore::forget() {
  old_leader_address_.reset();
  error_.reset();
  state_ = State::Idle;
}

void BackupRestore::handle_backup_start(const SharedExchange& exchange) {
  if (!is_stopped_in(State::Idle)) return refuse(*exchange, State::BackingUp);
  if (!files::is_leader()) return exchange->answer(SOUP_STATUS_CONFLICT);
  start_backup(exchange, files::WithContent::Yes, files::WithSettings::Yes, [](bool) {});
}

void BackupRestore::start_backup(const SharedExchange& exchange, files::WithContent content,
                                 files::WithSettings settings, std::function<void(bool)> done) {
  state_ = State::BackingUp;
  download_.emplace(exchange, files::get_required_backup_file_paths(content, settings), [this, done](bool is_whole) {
    download_.reset();
    state_ = State::Idle;
    done(is_whole);
  });
}

void BackupRestore::handle_restore_start(const SharedExchange& exchange) {
  if (!is_stopped_in(State::Idle)) return refuse(*exchange, State::Restoring);
  log_info("Receiving restore archive of size {}",
           soup_message_headers_get_content_length(exchange->request_headers()));
  const bool runs = steps_.transaction(Sequence::Begin, [this, exchange](bool has_begun) {
    if (has_begun) return receive_archive(exchange);
    log_warning("Failed to start backup transaction");
    state_ = State::Idle;
    exchange->answer(SOUP_STATUS_INTERNAL_SERVER_ERROR);
  });
  if (!runs) {
    log_error("Unable initiate restore transaction");
    return exchange->answer(SOUP_STATUS_INTERNAL_SERVER_ERROR);
  }
  state_ = State::Restoring;
  exchange->pause();
}

void BackupRestore::receive_archive(const SharedExchange& exchange) {
  if (exchange->is_finished()) return lose_client(*exchange);
  const auto done = [this, exchange] { exchange->has_whole_body() ? answer_restore(*exchange) : exchange->resume(); };
  restore_.emplace(
      Restore::Kind::FromLeader, [exchange] { exchange->resume(); }, done);
  // The transaction is open by now, and only an error admits the revert.
  if (!restore_->start()) {
    restore_.reset();
    return fail(*exchange, "Failed to start restore.");
  }
  Exchange& request = *exchange;
  request.listen({.got_chunk = [this, &request](std::string_view chunk) { take_chunk(request, chunk); },
                  .got_body = [this, &request] { take_end_of_body(request); },
                  .finished = [this, &request] { lose_client(request); }});
  request.resume();
}

void BackupRestore::take_chunk(Exchange& exchange, std::string_view chunk) {
  if (!restore_->has_failed()) {
    if (!restore_->process_chunk(chunk)) exchange.pause();
    return;
  }
  log_error("Error during restore. Closing socket.");
  exchange.listen({});
  exchange.close_connection();
  restore_.reset();
  error_ = "Error during restore, operation was canceled.";
}

void BackupRestore::take_end_of_body(Exchange& exchange) {
  if (exchange.has_hung_up()) return lose_client(exchange);
  if (restore_->is_done()) return answer_restore(exchange);
  restore_->end_of_data();
}

void BackupRestore::lose_client(Exchange& exchange) {
  restore_.reset();
  fail(exchange, "Socket hung up before full body received. Cancel restore. Can't reply.");
}

void BackupRestore::answer_restore(Exchange& exchange) {
  const bool has_failed = restore_->has_failed();
  restore_.reset();
  log_info("Finished restoring from backup");
  if (has_failed) return fail(exchange, "Failed to restore device.");
  state_ = State::Restored;
  exchange.answer(SOUP_STATUS_OK);
}

void BackupRestore::handle_restore_upgrade(const SharedExchange& exchange) {
  old_leader_address_ = exchange->sender();
  if (!is_stopped_in(State::Restored)) return refuse(*exchange, State::Upgrading);
  state_ = State::Upgrading;
  log_info("Running upgrade of newly restored files.");
  steps_.upgrade([this, exchange](const std::expected<void, std::string>& upgraded) {
    upgraded ? take_leader_role(exchange) : fail(*exchange, upgraded.error());
  });
}

void BackupRestore::take_leader_role(const SharedExchange& exchange) {
  const auto finish = [this, exchange](Outcome cleared) {
    if (!cleared && cleared.error() == model::ErrorReason::MQTTBrokerOffline) {
      log_info("No broker online, skip clearing leader redirect topic.");
    } else if (!cleared) {
      log_warning("Could not clear leader redirect topic...");
    }
    state_ = State::Upgraded;
    exchange->answer(SOUP_STATUS_OK);
  };
  steps_.sources(Sources::Register, [this, exchange, finish](Outcome registered) {
    if (!registered) return fail(*exchange, "Failed to register sources when upgrading.");
    steps_.leader_info(LeaderInfo::Clear, finish);
  });
}

void BackupRestore::handle_restore_revert(const SharedExchange& exchange) {
  old_leader_address_.reset();
  if (steps_.busy()) return refuse(*exchange, State::Reverting);
  if (error_ || is_stopped_in(State::Restored) || is_stopped_in(State::Upgraded)) return revert(exchange);
  if (state_ != State::Idle || !files::config_transaction_file_exists()) return refuse(*exchange, State::Reverting);

  // A process before this one has begun it, and nobody knows any more which services run.
  state_ = State::Reverting;
  steps_.services(device::ServiceAction::Stop, [this, exchange](bool stopped) {
    if (stopped) return revert(exchange);
    log_error("Failed to stop services on revert.");
    state_ = State::Idle;
    exchange->answer(SOUP_STATUS_INTERNAL_SERVER_ERROR);
  });
}

void BackupRestore::revert(const SharedExchange& exchange) {
  const bool runs = steps_.transaction(Sequence::Revert, [this, exchange](bool reverted) {
    reverted ? leave_leader_role(exchange) : fail(*exchange, "Could not preform config revert");
  });
  if (!runs) {
    log_error("Failed to revert restore transaction.");
    return fail(*exchange, "Failed to perform revert");
  }
  state_ = State::Reverting;
}

void BackupRestore::leave_leader_role(const SharedExchange& exchange) {
  const auto finish = [this, exchange](Outcome told) {
    if (!told) log_warning("Could not redirect followers back to old configuration: {}", to_string(told.error()));
    error_.reset();
    state_ = State::Idle;
    exchange->answer(SOUP_STATUS_OK);
  };
  steps_.sources(Sources::Unregister, [this, exchange, finish](Outcome unregistered) {
    if (!unregistered) log_warning("Could not unregister sources: {}", to_string(unregistered.error()));
    if (exchange->query("includeFollowers") != "true") return finish({});
    steps_.leader_info(LeaderInfo::Publish, finish);
  });
}

void BackupRestore::handle_restore_commit(const SharedExchange& exchange) {
  old_leader_address_.reset();
  if (manager_.state() != ServiceManagerState::Running || state_ != State::Upgraded) {
    return refuse(*exchange, State::Committing);
  }
  const bool runs = steps_.transaction(Sequence::Commit, [this, exchange](bool committed) {
    if (!committed) log_error("Could not preform config commit");
    state_ = committed ? State::Idle : State::Upgraded;
    exchange->answer(committed ? SOUP_STATUS_OK : SOUP_STATUS_INTERNAL_SERVER_ERROR);
  });
  if (!runs) return fail(*exchange, "Failed to perform restore transaction");
  error_.reset();
  state_ = State::Committing;
}

bool BackupRestore::is_stopped_in(State state) const {
  return manager_.state() == ServiceManagerState::Stopped && state_ == state && !error_;
}

void BackupRestore::refuse(Exchange& exchange, State wanted) const {
  refuse_transition(exchange, to_string(state_), to_string(wanted));
}

void BackupRestore::fail(Exchange& exchange, const std::string& error) {
  log_error("{}", error);
  error_ = error;
  exchange.answer(SOUP_STATUS_INTERNAL_SERVER_ERROR);
}

}  // namespace zoa_edge_replicate::server
