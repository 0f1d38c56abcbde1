// A note in /run, which every boot empties, says what this process is at while the site's services are stopped for an
// export or import, while an import is on trial, and while the leader moves from or to this device. The next process
// finds it when this one has crashed: it brings the site back, or goes on with the import's trial. Main loop.
#pragma once

#include "zoa-edge-replicate/model/states.h"

namespace zoa_edge_replicate::server {

// After "fatalError" the note stays, so that a restart of the service tries again.
void keep_crash_note(model::ExportImportState state, model::ImportApplication application);

void keep_crash_note_of_move();  // until that of the export and import, which then is idle, takes its place

bool has_move_crashed();
bool has_export_crashed();
bool has_import_crashed();
// `None` when no import was on trial. One that was may have been committed since.
model::ImportApplication import_on_trial();

}  // namespace zoa_edge_replicate::server
