#include "zoa-edge-replicate/server/status.h"

#include "jansson_support/jansson_support.h"

namespace zoa_edge_replicate::server {

using namespace jansson_support;

namespace {

void set_if_named(const Json& target, const char* key, auto value) {
  if (const char* const name = to_string(value)) set(target, key, name);
}

Json as_json(const ExportImportStatus& status) {
  Json state = object("type", to_string(status.state));
  set_if_named(state, "substate", status.substate);
  set_if_named(state, "importApplication", status.import_application);
  Json result = object("type", to_string(status.result));
  set_if_named(result, "error", status.result_error);
  return object("currentState", std::move(state), "acknowledgeableResult", std::move(result));
}

Json as_json(const change_leader::Progress& progress) {
  return object("totalBytes", static_cast<double>(progress.total_bytes), "progressBytes",
                static_cast<double>(progress.progress_bytes), "bytesPerSecond",
                static_cast<double>(progress.bytes_per_second));
}

Json as_json(const change_leader::ChangeLeader::Status& status, const std::optional<std::string>& old_leader,
             bool goes_back_alone) {
  const auto state = old_leader ? model::ChangeLeaderState::BlockedTemporaryLeaderTesting : status.state;
  Json result = object("type", to_string(state));
  set_if_named(result, "substate", status.substate);
  if (status.progress) set(result, "progress", as_json(*status.progress));
  set_if_named(result, "error", status.error_reason);
  if (!status.new_leader_address.empty()) set(result, "newLeaderIp", status.new_leader_address);
  if (old_leader) set(result, "oldLeaderIp", *old_leader);
  if (goes_back_alone) set(result, "goesBackAlone", true);
  return result;
}

}  // namespace

std::string status_as_json(const ExportImportStatus& export_import, const change_leader::ChangeLeader::Status& change,
                           const std::optional<std::string>& old_leader_address, bool goes_back_alone) {
  return dump(object("exportImport", as_json(export_import), "changeLeader",
                     as_json(change, old_leader_address, goes_back_alone))
                  .get());
}

}  // namespace zoa_edge_replicate::server
