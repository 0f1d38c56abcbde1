#include "zoa-edge-replicate/server/crash_note.h"

#include <fcntl.h>

#include "base/file_descriptor.h"
#include "glib_support/log.h"
#include "zoa-edge-replicate/files/file_system.h"

namespace zoa_edge_replicate::server {

namespace {

using model::ImportApplication;

constexpr const char* moving = "/run/zoa-edge-replicate/moving";
constexpr const char* exporting = "/run/zoa-edge-replicate/exporting";
constexpr const char* importing = "/run/zoa-edge-replicate/importing";
constexpr const char* on_trial = "/run/zoa-edge-replicate/on_trial";
constexpr const char* on_trial_without_old_site = "/run/zoa-edge-replicate/on_trial_without_old_site";

// The new note comes before the old one goes.
void leave_only(const char* path) {
  const base::FileDescriptor note(path ? ::open(path, O_WRONLY | O_CREAT | O_CLOEXEC, 0600) : -1);
  if (path && !note) glib_support::log_warning("Could not create {}: {}", path, files::errno_text());
  for (const char* const other : {moving, exporting, importing, on_trial, on_trial_without_old_site}) {
    if (other != path) files::remove_file_if_exists(other);
  }
}

}  // namespace

void keep_crash_note(model::ExportImportState state, ImportApplication application) {
  using enum model::ExportImportState;
  switch (state) {
    case Exporting:
      return leave_only(exporting);
    case Importing:
    case ImportReverting:
    case ImportFailedReverting:
      return leave_only(importing);
    case ImportSuccess:
      return leave_only(application == ImportApplication::NoSite ? on_trial_without_old_site : on_trial);
    case Idle:
      return leave_only(nullptr);
    case Committing:
    case FatalError:
    case StateNotSet:
      return;
  }
}

void keep_crash_note_of_move() { leave_only(moving); }

bool has_move_crashed() { return files::exists(moving); }
bool has_export_crashed() { return files::exists(exporting); }
bool has_import_crashed() { return files::exists(importing); }

ImportApplication import_on_trial() {
  if (files::exists(on_trial)) return ImportApplication::ExistingSite;
  return files::exists(on_trial_without_old_site) ? ImportApplication::NoSite : ImportApplication::None;
}

}  // namespace zoa_edge_replicate::server
