#include "zoa-edge-replicate/server/crash_note.h"

#include <fcntl.h>

#include "base/file_descriptor.h"
#include "glib_support/log.h"
#include "zoa-edge-replicate/files/file_system.h"

namespace zoa_edge_replicate::server {

namespace {

constexpr const char* export_note = "/run/zoa-edge-replicate/exporting";
constexpr const char* import_note = "/run/zoa-edge-replicate/importing";

void leave(const char* path) {
  const base::FileDescriptor note(::open(path, O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
  if (!note) glib_support::log_warning("Could not create {}: {}", path, files::errno_text());
}

}  // namespace

void keep_crash_note(model::ExportImportState state) {
  using enum model::ExportImportState;
  switch (state) {
    case Exporting:
      return leave(export_note);
    case Importing:
    case ImportReverting:
    case ImportFailedReverting:
      return leave(import_note);
    case Idle:
    case ImportSuccess:
      files::remove_file_if_exists(export_note);
      files::remove_file_if_exists(import_note);
      return;
    case Committing:
    case FatalError:
    case StateNotSet:
      return;
  }
}

bool has_export_crashed() { return files::exists(export_note); }
bool has_import_crashed() { return files::exists(import_note); }

}  // namespace zoa_edge_replicate::server
