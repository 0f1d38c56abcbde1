#include "zoa-edge-replicate/server/import_request.h"

#include <utility>

#include "glib_support/log.h"
#include "zoa-edge-replicate/files/original_files.h"

namespace zoa_edge_replicate::server {

using namespace glib_support;
using namespace model;
using device::ServiceAction;
using files::Restore;
using files::Sequence;
using State = ExportImportState;
using Substate = ExportImportSubstate;

namespace {

constexpr const char* unreadable_upload = "Failed to parse multipart body or backup archive.";

}  // namespace

ImportRequest::ImportRequest(SharedExchange exchange, ExportImportStatus& status, device::ServiceManager& manager,
                             std::function<void()> finished)
    : exchange_(std::move(exchange)), status_(status), finished_(std::move(finished)), steps_(manager) {
  // Already while the bus is asked, so that nothing else begins meanwhile.
  status_.enter(State::Importing, Substate::StoppingDezuServices);
  status_.record(AcknowledgeableResult::NoResult);
  exchange_->listen({.got_chunk = [this](std::string_view chunk) { take_chunk(chunk); },
                     .got_body = [this] { take_end_of_body(); },
                     .finished = [this] { lose_client(); }});
  exchange_->pause();
  steps_.ask_for_mix_desk_owner([this](const auto& owner) { admit(owner); });
}

void ImportRequest::admit(const std::expected<std::string, std::string>& mix_desk_owner) {
  if (!mix_desk_owner) {
    fail_internally(mix_desk_owner.error());
  } else if (!mix_desk_owner->empty() && *mix_desk_owner != device::site_as_owner) {
    log_warning("mixdesk is owned by {}.", *mix_desk_owner);
    fail({SOUP_STATUS_CONFLICT, ErrorReason::MixDeskHasOtherOwner, "Import not allowed when mixdesk has other owner.",
          ResultError::MixDeskOwnershipConflict});
  }
  if (failure_) {
    log_warning("Can't import when there is an other owner of mixdesk.");
    return end_work();
  }
  status_.import_application = files::is_leader() ? ImportApplication::ExistingSite : ImportApplication::NoSite;
  if (!make_parser()) {
    fail({SOUP_STATUS_BAD_REQUEST, ErrorReason::InvalidMultipart, "Wrong content-type or missing boundary.",
          ResultError::MultipartParsingError});
    return end_work();
  }
  steps_.services(ServiceAction::StopAll, [this](bool stopped) { begin_transaction(stopped); });
}

bool ImportRequest::make_parser() {
  HashTable parameters;
  const char* const type = soup_message_headers_get_content_type(exchange_->request_headers(), base::out(parameters));
  if (!type || g_ascii_strcasecmp(type, "multipart/form-data") != 0) {
    log_warning("Missing or invalid content-type ({}) in import request.", type ? type : "(null)");
    return false;
  }
  const auto* const boundary = static_cast<const char*>(g_hash_table_lookup(parameters.get(), "boundary"));
  if (!boundary) {
    log_warning("Missing or invalid boundary in import request.");
    return false;
  }
  parser_.emplace(std::string("--") + boundary);
  return true;
}

void ImportRequest::begin_transaction(bool are_services_stopped) {
  if (failure_) return restart_services();
  if (are_services_stopped) {
    status_.substate = Substate::ImportingFiles;
    if (steps_.transaction(Sequence::Begin, [this](bool begun) { receive_archive(begun); })) return;
  }
  const char* const text = are_services_stopped ? "Failed to start transaction." : "Failed to stop services.";
  log_error("{}", text);
  fail_internally(text);
  restart_services();
}

void ImportRequest::receive_archive(bool has_transaction_begun) {
  if (!has_transaction_begun) {
    log_error("Failed to start restore transaction");
    fail_internally("Starting transaction failed.");
  }
  if (failure_) return revert_on_error();
  if (const auto set_aside = files::set_original_files_aside(); !set_aside) {
    fail_internally(set_aside.error());
    return revert_on_error();
  }
  restore_.emplace(
      Restore::Kind::Import, [this] { exchange_->resume(); }, [this] { restore_ended(); });
  if (restore_->start()) return exchange_->resume();
  log_error("Failed to start restore.");
  fail_internally("Starting restore failed.");
  revert_on_error();
}

// The form is read to its end even when the archive is complete: another part may follow it.
void ImportRequest::take_chunk(std::string_view chunk) {
  if (failure_) return;
  if (const Restore::Status status = restore_->status(); status < Restore::Status::Finished) {
    if (status == Restore::Status::ArchiveError) {
      log_warning("Failed to read backup archive. Invalid file.");
      fail_upload(unreadable_upload, ResultError::UnpackError);
    } else {
      log_warning("Failed to read backup archive. Error code {}", std::to_underlying(status));
      fail_upload(unreadable_upload, ResultError::None);
    }
    return end_restore_and_revert();
  }
  using enum MultipartParser::State;
  parser_->add_chunk(chunk);
  if (parser_->state() == ReadyForHeaders) parser_->parse_till_file_start();
  const std::string_view piece = parser_->state() == InFile ? parser_->get_file_data_chunk() : std::string_view();
  if (parser_->state() == Error) {
    fail_upload(unreadable_upload, ResultError::MultipartParsingError);
    return end_restore_and_revert();
  }
  if (piece.empty()) return;
  if (!restore_->process_chunk(piece)) exchange_->pause();
  parser_->discard_used_file_data_chunk();
}

void ImportRequest::take_end_of_body() {
  if (failure_) return finish_if_due();
  if (exchange_->has_hung_up()) {
    log_warning("Socket hung up before full body received.");
    fail_upload(unreadable_upload, ResultError::AbortedByClient);
    return end_restore_and_revert();
  }
  restore_->is_done() ? restore_ended() : restore_->end_of_data();
}

void ImportRequest::restore_ended() {
  if (failure_) return revert_on_error();
  if (!exchange_->has_whole_body()) return exchange_->resume();  // the next chunk or the body's end looks at it
  log_info("Restore received complete request.");
  const Restore::Status status = restore_->status();
  restore_.reset();
  if (status == Restore::Status::Finished) return upgrade();
  log_warning("Incomplete backup received.");
  fail_upload("Incomplete backup received.",
              status == Restore::Status::ForbiddenPath ? ResultError::ForbiddenContent : ResultError::UnpackError);
  revert_on_error();
}

void ImportRequest::upgrade() {
  log_info("Running upgrade of newly imported files.");
  status_.substate = Substate::UpgradeAndPromoteToLeader;
  steps_.upgrade([this](const std::expected<void, std::string>& upgraded) {
    if (upgraded) return take_leader_role();
    log_error("{}", upgraded.error());
    fail_upload("Failed to run upgrade.", ResultError::UpgradeFailed);
    revert_on_error();
  });
}

void ImportRequest::take_leader_role() {
  const auto services_started = [this](bool started) {
    if (started) return end_work();
    log_error("Failed to start services after upgrade.");
    fail_internally("Failed to start services after upgrade.");
    // Those that did start would write over what the revert puts back.
    status_.enter(State::ImportFailedReverting, Substate::StoppingDezuServices);
    steps_.services(ServiceAction::StopAll, [this](bool stopped) {
      stopped ? revert_on_error() : give_up("Failed to stop services on revert.");
    });
  };
  steps_.sources(device::Sources::Register, [this, services_started](Outcome registered) {
    if (!registered) {
      log_error("Failed to register sources.");
      fail_upload("Failed to register sources.", ResultError::UpgradeFailed);
      return revert_on_error();
    }
    status_.substate = Substate::StartingDezuServices;
    steps_.services(ServiceAction::StartLeader, services_started);
  });
}

// Once the body is whole, the import goes on without its client.
void ImportRequest::lose_client() {
  if (exchange_->has_whole_body()) return;
  if (failure_) {
    log_info("Request aborted by client after earlier error.");
    return finish_if_due();
  }
  log_warning("Request aborted by client before full body received. Set error and revert.");
  fail_upload(unreadable_upload, ResultError::AbortedByClient);
  if (restore_) end_restore_and_revert();  // else the step that runs sees the failure
}

// The rest of the body is discarded from here on.
void ImportRequest::fail(Failure failure) {
  if (!failure_) failure_ = std::move(failure);
  exchange_->resume();
}

void ImportRequest::fail_internally(const std::string& text) {
  fail({SOUP_STATUS_INTERNAL_SERVER_ERROR, ErrorReason::UnknownError, text, ResultError::None});
}

void ImportRequest::fail_upload(const std::string& text, ResultError error) {
  fail({SOUP_STATUS_UNPROCESSABLE_ENTITY, ErrorReason::InvalidBackup, text, error});
}

void ImportRequest::end_restore_and_revert() { restore_->is_done() ? revert_on_error() : restore_->cancel(); }

void ImportRequest::revert_on_error() {
  restore_.reset();
  status_.state = State::ImportFailedReverting;
  const bool runs = steps_.transaction(Sequence::Revert, [this](bool reverted) {
    reverted ? restart_services() : give_up("Failed to perform revert on error.");
  });
  if (!runs) give_up("Failed to start revert on error.");
}

void ImportRequest::restart_services() {
  status_.substate = Substate::StartingDezuServices;
  steps_.services(device::appropriate_start(), [this](bool started) {
    started ? end_work() : give_up("Failed to start services after recovering from an earlier error.");
  });
}

void ImportRequest::give_up(std::string_view reason) {
  log_error("{}", reason);
  is_fatal_ = true;
  end_work();
}

void ImportRequest::end_work() {
  is_work_done_ = true;
  finish_if_due();
}

void ImportRequest::finish_if_due() {
  if (!is_work_done_ || !(exchange_->has_whole_body() || exchange_->is_finished())) return;
  files::remove_original_files("when done");
  if (failure_) {
    is_fatal_ ? status_.enter(State::FatalError, status_.substate) : status_.enter(State::Idle);
    status_.import_application = ImportApplication::None;
    status_.record(AcknowledgeableResult::ImportFailed, failure_->error);
    exchange_->refuse(failure_->http_status, failure_->kind, failure_->text);
  } else {
    status_.enter(State::ImportSuccess);
    exchange_->answer(SOUP_STATUS_OK);
  }
  const auto finished = finished_;
  finished();
}

}  // namespace zoa_edge_replicate::server
