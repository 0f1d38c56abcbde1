// A note in /run, which every boot empties, says what this process is at while the site's services are stopped for an
// export or import. The next process finds it when this one has crashed, and brings the site back. Main loop.
#pragma once

#include "zoa-edge-replicate/model/states.h"

namespace zoa_edge_replicate::server {

// After "fatalError" the note stays, so that a restart of the service tries again.
void keep_crash_note(model::ExportImportState state);

bool has_export_crashed();
bool has_import_crashed();

}  // namespace zoa_edge_replicate::server
