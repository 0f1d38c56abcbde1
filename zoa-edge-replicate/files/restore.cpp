#include "zoa-edge-replicate/files/restore.h"

#include <algorithm>
#include <climits>
#include <optional>
#include <utility>

#include "base/text.h"
#include "glib_support/handles.h"
#include "glib_support/log.h"
#include "zoa-edge-replicate/files/file_system.h"

namespace zoa_edge_replicate::files {

using namespace glib_support;

namespace {

// What the HTTP server reads at a time, and as much again for what a parser had held back.
constexpr std::size_t room_for_a_chunk = 16 << 10;

// The reader gets the archive in such pieces, so that it has no more than one of them when an entry begins.
constexpr std::size_t largest_piece = 16 << 10;
// Sparse maps and extended attributes could go on for ever, and take the reader a hundred times their size.
constexpr std::size_t largest_headers = 64 << 10;

// A directory keeps its final "/", which the permission table needs.
std::optional<std::string> canonical_path(const char* entry_path) {
  std::string_view given = entry_path ? entry_path : "";
  if (given.empty()) return std::nullopt;
  while (given.starts_with("//")) given.remove_prefix(1);  // GLib would keep two
  std::string path = Text(g_canonicalize_filename(given.data(), nullptr)).get();
  if (given.ends_with('/')) path += '/';
  if (path.size() < PATH_MAX) return path;
  log_error("Path in archive exceeded PATH_MAX ({}): {}", PATH_MAX, path.substr(0, PATH_MAX));
  return std::nullopt;
}

}  // namespace

Restore::Restore(Kind kind, std::function<void()> has_room, std::function<void()> done)
    : kind_(kind),
      table_(kind == Kind::Import ? WithSettings::No : WithSettings::Yes),
      has_room_(std::move(has_room)),
      done_(std::move(done)) {
  collected_.reserve(largest_hand_over);
  being_read_.reserve(largest_hand_over);
}

Restore::~Restore() {
  if (status() == Status::Running) cancel();
}

bool Restore::start() {
  if (status() != Status::Created) {
    log_warning("Restore operation already started.");
    return false;
  }
  status_ = Status::Running;
  const auto report = [this, done = done_] {
    is_done_ = true;
    report_of_room_ = {};
    done();
  };
  const auto started = worker_.start(
      "restore", [this] { work(); }, report);
  if (!started) log_error("Could not start restore thread. {}", started.error().message);
  return started.has_value();
}

bool Restore::process_chunk(std::string_view chunk) {
  {
    const std::lock_guard lock(mutex_);
    if (status_ != Status::Running) return true;
    collected_.append(chunk);
    if (collected_.size() + room_for_a_chunk <= largest_hand_over) return true;
    is_full_ = true;
  }
  changed_.notify_one();
  return false;
}

void Restore::end_of_data() {
  {
    const std::lock_guard lock(mutex_);
    is_at_end_ = true;
  }
  changed_.notify_one();
}

void Restore::cancel(Status reason) {
  {
    const std::lock_guard lock(mutex_);
    if (status_ <= Status::Finished) return;
    status_ = reason;
  }
  log_warning("Restore cancelled with error code: {}", std::to_underlying(reason));
  changed_.notify_one();
}

Restore::Status Restore::status() const {
  const std::lock_guard lock(mutex_);
  return status_;
}

void Restore::work() {
  if (kind_ == Kind::Import) {
    for (std::string& path : get_required_restore_file_paths(WithSettings::No)) missing_.insert(std::move(path));
  }
  const bool is_clear = std::ranges::all_of(get_files_to_delete_before_restore(), remove_file_if_exists);
  if (const Status outcome = is_clear ? read_archive() : Status::DeleteError; outcome != Status::Finished) {
    return cancel(outcome);
  }
  log_info("Finished reading entire archive");
  const std::lock_guard lock(mutex_);
  if (status_ == Status::Running) status_ = Status::Finished;
}

Restore::Status Restore::read_archive() {
  const ArchiveReader owned(archive_read_new());
  archive* const reader = owned.get();
  if (!reader) {
    log_error("Failed to initilize archive_read_new().");
    return Status::ArchiveError;
  }
  if (archive_read_support_format_tar(reader) != ARCHIVE_OK) {
    log_error("archive_read_support_format_tar(): {}", error_text(reader));
    return Status::ArchiveError;
  }
  const auto read = [](archive*, void* self, const void** data) noexcept {
    return static_cast<Restore*>(self)->next_data(data);
  };
  if (archive_read_open(reader, this, nullptr, read, nullptr) != ARCHIVE_OK) {
    if (status() == Status::Running) log_warning("archive_read_open(): {}", error_text(reader));
    return Status::ArchiveError;
  }
  while (status() == Status::Running) {
    archive_entry* entry;
    room_for_headers_ = largest_headers;
    const int result = archive_read_next_header(reader, &entry);
    room_for_headers_.reset();
    if (result == ARCHIVE_EOF) return check_required_files();
    // It warns of a name that isn't ASCII in an extended header, and then gives it as it stands.
    if (result != ARCHIVE_OK && result != ARCHIVE_WARN) return Status::ArchiveError;
    if (const Status outcome = restore_entry(reader, entry); outcome != Status::Running) return outcome;
    archive_read_data_skip(reader);  // the rest isn't headers
  }
  return Status::Cancelled;
}

Restore::Status Restore::restore_entry(archive* reader, archive_entry* entry) {
  const auto path = canonical_path(archive_entry_pathname(entry));
  if (!path) return Status::ForbiddenPath;
  const AllowedPath* const record = table_.find(*path);
  const bool is_directory = archive_entry_filetype(entry) == AE_IFDIR;
  const bool is_file = archive_entry_filetype(entry) == AE_IFREG && !archive_entry_hardlink(entry);
  const bool may_be_directory = record && record->path.ends_with('/') && !has_name_of_unfinished_file(*path);
  const bool is_skipped = !is_directory && !is_file;
  const bool fits_backup = is_skipped || fits_ustar(*path, is_directory, archive_entry_size(entry));
  if (!record || !fits_backup || (is_directory && !may_be_directory) || (is_file && path->ends_with('/'))) {
    log_warning("The archive may not bring {}", base::quoted(*path));
    return Status::ForbiddenPath;
  }
  if (is_skipped) return Status::Running;
  if (is_directory) return restore_directory(*path);
  missing_.erase(*path);
  const Extraction how{.is_cancelled = [this] { return status() != Status::Running; }};
  return status_after(extract_file(reader, entry, *path, *record, how), "write file", *path);
}

Restore::Status Restore::restore_directory(const std::string& path) {
  // A backup begins with the store's own area, and a new card has none at all.
  if (path == card_content_path) {
    if (const Status outcome = restore_directory(card_areas_path); outcome != Status::Running) return outcome;
  }
  return status_after(make_directory(path, *table_.find(path)), "make directory", path);
}

Restore::Status Restore::status_after(const Placed& placed, std::string_view action, const std::string& path) {
  if (placed) return Status::Running;
  switch (placed.error().kind) {
    case PlacementFailure::Kind::Reading:
      return Status::ArchiveError;
    case PlacementFailure::Kind::Writing:
      log_error("Could not {} {}: {}", action, path, placed.error().text);
      return Status::WriteError;
    case PlacementFailure::Kind::Permissions:
      return Status::PermissionError;
    case PlacementFailure::Kind::Cancelled:
      break;
  }
  return Status::Cancelled;
}

Restore::Status Restore::check_required_files() const {
  for (const std::string& path : missing_) {
    log_warning("File {} not processed during restore operation. Archive is missing files.", path);
  }
  return missing_.empty() ? Status::Finished : Status::ArchiveError;
}

// The end of the data is an error here: between two entries the reader would take it for the end of the archive.
la_ssize_t Restore::next_data(const void** data) {
  if (unread_.empty() && !take_what_is_collected()) return ARCHIVE_FATAL;
  const std::string_view piece = unread_.substr(0, largest_piece);
  if (room_for_headers_ && *room_for_headers_ < piece.size()) {
    log_warning("The headers of an entry are too long.");
    return ARCHIVE_FATAL;
  }
  if (room_for_headers_) *room_for_headers_ -= piece.size();
  unread_.remove_prefix(piece.size());
  *data = piece.data();
  return static_cast<la_ssize_t>(piece.size());
}

bool Restore::take_what_is_collected() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return is_full_ || is_at_end_ || status_ != Status::Running; });
  if (status_ != Status::Running || collected_.empty()) return false;
  being_read_.clear();
  being_read_.swap(collected_);
  unread_ = being_read_;
  const bool was_full = std::exchange(is_full_, false);
  lock.unlock();
  if (was_full) report_of_room_ = soon(has_room_);
  return true;
}

}  // namespace zoa_edge_replicate::files
