#include "zoa-edge-replicate/server/export.h"

#include <algorithm>

#include "glib_support/log.h"
#include "jansson_support/jansson_support.h"

namespace zoa_edge_replicate::server {

using namespace glib_support;
using namespace model;
using device::ServiceAction;
using State = ExportImportState;
using Substate = ExportImportSubstate;

Export::Export(ExportImportStatus& status, device::ServiceManager& manager, BackupRestore& backup_restore)
    : status_(status), backup_restore_(backup_restore), steps_(manager) {
  if (!has_export_crashed()) return;
  log_warning("The service ended in the middle of an export. The site's services start again.");
  status_.enter(State::Exporting);
  start_services(ResultError::ExportFailed);
}

void Export::handle_export_configure(Exchange& exchange) {
  if (!admits(exchange, "export config", "Not currently possible to configure export.")) return;
  const auto refuse = [&](const char* text) {
    exchange.refuse(SOUP_STATUS_BAD_REQUEST, ErrorReason::InvalidJSON, text);
  };
  if (exchange.body.empty()) return refuse("Payload missing.");
  const auto request = jansson_support::parse(exchange.body, JSON_REJECT_DUPLICATES);
  if (!request || !json_is_object(request->get())) return refuse("Invalid format on incoming data.");
  const auto with_audio = jansson_support::member<bool>(request->get(), "includeAudioFiles");
  if (!with_audio.has_value()) return refuse("Missing key 'includeAudioFiles', or wrong type.");

  config_ = {*with_audio, Text(g_uuid_string_random()).get()};
  const auto reply = jansson_support::object("id", config_->id);
  exchange.answer(SOUP_STATUS_OK, "application/json", jansson_support::dump(reply.get(), JSON_INDENT(2)));
}

void Export::handle_export(const SharedExchange& exchange) {
  const std::string& path = exchange->path();
  const std::string id = path.substr(std::min(path.size(), std::string_view("/export/").size()));
  const auto not_found = [&](const char* text) {
    exchange->refuse(SOUP_STATUS_NOT_FOUND, ErrorReason::NotFound, text);
  };
  if (!g_uuid_string_is_valid(id.c_str())) return not_found("Invalid UUID. Export cannot be located.");
  if (!admits(*exchange, "export", "Not currently possible to do a export.")) return;
  if (!config_ || config_->id != id) return not_found("Export UUID not found.");

  status_.enter(State::Exporting, Substate::StoppingDezuServices);
  status_.record(AcknowledgeableResult::NoResult);
  steps_.services(ServiceAction::Stop, [this, exchange](bool stopped) {
    if (stopped) return download(exchange);
    log_error("Failed to stop services.");
    exchange->refuse(SOUP_STATUS_INTERNAL_SERVER_ERROR, ErrorReason::UnknownError, "Failed to stop services.");
    start_services(ResultError::StopServicesFailed);
  });
}

bool Export::admits(Exchange& exchange, std::string_view operation, const std::string& refusal) const {
  if (!files::is_leader()) {
    exchange.refuse(SOUP_STATUS_CONFLICT, ErrorReason::NotLeaderDevice,
                    "This is not a leader device. Export not possible.");
    return false;
  }
  if (status_.state == State::Idle) return true;
  log_warning("Cannot perform {} operation. Current state is {}", operation, to_string(status_.state));
  exchange.refuse(SOUP_STATUS_CONFLICT, ErrorReason::InvalidStateTransaction, refusal);
  return false;
}

void Export::download(const SharedExchange& exchange) {
  status_.substate = Substate::Exporting;
  const auto done = [this](bool is_whole) { start_services(is_whole ? ResultError::None : ResultError::ExportFailed); };
  backup_restore_.start_backup(exchange, files::WithContent{config_->include_audio_files}, files::WithSettings::No,
                               done);
}

void Export::start_services(ResultError failure) {
  config_.reset();
  status_.substate = Substate::StartingDezuServices;
  if (failure != ResultError::None) status_.record(AcknowledgeableResult::ExportFailed, failure);
  steps_.services(ServiceAction::StartLeader, [this, failure](bool started) {
    if (!started) {
      log_error("Failed to start services.");
      status_.enter(State::FatalError, Substate::DezuServicesNotStarted);
      return status_.record(AcknowledgeableResult::NoResult);
    }
    status_.enter(State::Idle);
    if (failure == ResultError::None) status_.record(AcknowledgeableResult::ExportSuccess);
  });
}

}  // namespace zoa_edge_replicate::server
