// A note in /run, which every boot empties, says what this process is at while the site's services are stopped for an
// export or import, and while an import is on trial. The next process finds it when this one has crashed: it brings the
// site back, or goes on with the trial. Main loop.
#pragma once

#include "zoa-edge-replicate/model/states.h"

namespace zoa_edge_replicate::server {

// After "fatalError" the note stays, so that a restart of the service tries again.
void keep_crash_note(model::ExportImportState state, model::ImportApplication application);

bool has_export_crashed();
bool has_import_crashed();
// `None` when no import was on trial. One that was may have been committed since.
model::ImportApplication import_on_trial();

}  // namespace zoa_edge_replicate::server
