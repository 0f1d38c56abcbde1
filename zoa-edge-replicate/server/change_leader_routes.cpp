#include "zoa-edge-replicate/server/change_leader_routes.h"

#include <fmt/format.h>

#include "glib_support/log.h"
#include "jansson_support/jansson_support.h"
#include "zoa-edge-replicate/files/config_transaction.h"
#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::server {

using namespace glib_support;
using change_leader::ChangeLeader;
using jansson_support::member;
using model::ErrorReason;
using State = ChangeLeader::State;

namespace {

std::optional<device::Member> parse_start_request(const std::string& body) {
  if (body.empty()) return std::nullopt;
  const auto request = jansson_support::parse(body);
  if (!request) {
    // Not the reader's text, which may quote the password.
    log_error("Invalid json at line {}, column {}", request.error().line, request.error().column);
    return std::nullopt;
  }
  const auto text = [&](const char* key) { return member<std::string>(request->get(), key); };
  const auto address = text("newLeaderAddress"), user = text("newLeaderUser"), password = text("newLeaderPassword");
  // The certificate is checked whatever the flag says.
  if (address && user && password && member<bool>(request->get(), "verifyTlsCertificate").has_value()) {
    return device::Member{*address, *user, *password};
  }
  log_error("Missing keys. Expected newLeaderAddress, newLeaderUser, newLeaderPassword and verifyTlsCertificate.");
  return std::nullopt;
}

void refuse_in_this_state(Exchange& exchange) {
  exchange.refuse(SOUP_STATUS_CONFLICT, ErrorReason::InvalidStateTransaction,
                  "Conflict, the change leader system is not in the correct state.");
}

void answer(Exchange& exchange, std::string_view sequence, bool runs) {
  if (runs) return exchange.answer(SOUP_STATUS_ACCEPTED);
  const std::string text = fmt::format("Could not start change leader {} sequence.", sequence);
  log_error("{}", text);
  exchange.refuse(SOUP_STATUS_INTERNAL_SERVER_ERROR, ErrorReason::UnknownError, text);
}

}  // namespace

void handle_change_leader_start(Exchange& exchange, ChangeLeader& change, model::BackupRestoreState backup_restore) {
  if (change.state() != State::Idle || backup_restore != model::BackupRestoreState::Idle) {
    log_error("Expected CLS_IDLE (was {}) and BRS_IDLE (was {})", to_string(change.state()), to_string(backup_restore));
    return refuse_in_this_state(exchange);
  }
  if (!files::is_leader()) {
    return exchange.refuse(
        SOUP_STATUS_BAD_REQUEST, ErrorReason::NotLeaderDevice,
        "The device is either a follower or in standalone. This API request requires the device to be a leader.");
  }
  auto new_leader = parse_start_request(exchange.body);
  if (!new_leader) return exchange.refuse(SOUP_STATUS_BAD_REQUEST, ErrorReason::InvalidJSON, "Invalid request body.");
  answer(exchange, "start", change.start(std::move(*new_leader)));
}

void handle_change_leader_commit(Exchange& exchange, ChangeLeader& change) {
  if (change.state() == State::ReadyToCommit) return answer(exchange, "commit", change.commit());
  log_error("Expected change_leader state CLS_MAYBE_OK_AWAIT_USER_COMMIT_OR_REVERT but state was {}",
            to_string(change.state()));
  refuse_in_this_state(exchange);
}

void handle_change_leader_revert(Exchange& exchange, ChangeLeader& change) {
  if (change.state() == State::ReadyToCommit || change.state() == State::Failed) {
    if (files::config_transaction_misses_card()) {
      return exchange.refuse(SOUP_STATUS_CONFLICT, ErrorReason::InvalidStateTransaction,
                             "The card with the site's audio is missing.");
    }
    return answer(exchange, "revert", change.revert());
  }
  log_error(
      "Expected change_leader state CLS_MAYBE_OK_AWAIT_USER_COMMIT_OR_REVERT or CLS_FATAL_ERROR_AWAIT_USER_REVERT but "
      "state was {}",
      to_string(change.state()));
  refuse_in_this_state(exchange);
}

}  // namespace zoa_edge_replicate::server
