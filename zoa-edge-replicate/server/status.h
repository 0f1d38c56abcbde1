// What GET /status shows.
#pragma once

#include <optional>
#include <string>

#include "zoa-edge-replicate/change_leader/change_leader.h"
#include "zoa-edge-replicate/model/states.h"
#include "zoa-edge-replicate/server/crash_note.h"

namespace zoa_edge_replicate::server {

// Written by the export and the import, of which one runs at a time.
struct ExportImportStatus {
  model::ExportImportState state{};
  model::ExportImportSubstate substate{};
  model::ImportApplication import_application{};
  // These stay until the client acknowledges them, or the next export or import begins.
  model::AcknowledgeableResult result{};
  model::ResultError result_error{};

  void enter(model::ExportImportState new_state, model::ExportImportSubstate new_substate = {}) {
    state = new_state;
    substate = new_substate;
    keep_crash_note(state, import_application);
  }
  void record(model::AcknowledgeableResult new_result, model::ResultError error = {}) {
    result = new_result;
    result_error = error;
  }
};

// Empty when it can't be written. `goes_back_alone` is what only the old leader is told.
std::string status_as_json(const ExportImportStatus& export_import, const change_leader::ChangeLeader::Status& change,
                           const std::optional<std::string>& old_leader_address, bool goes_back_alone);

}  // namespace zoa_edge_replicate::server
