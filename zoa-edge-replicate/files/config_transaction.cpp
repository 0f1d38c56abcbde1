#include "zoa-edge-replicate/files/config_transaction.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>

#include "base/file_descriptor.h"
#include "base/files.h"
#include "glib_support/log.h"
#include "zoa-edge-replicate/files/archives.h"
#include "zoa-edge-replicate/files/content_stash.h"
#include "zoa-edge-replicate/files/file_system.h"
#include "zoa-edge-replicate/files/placement.h"
#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::files {

using namespace glib_support;
using base::FileDescriptor;

namespace {

constexpr const char* archive_path = "/etc/vereviz/zoa-edge-replicate/conf_backup.tar.zst";
constexpr const char* partial_path = "/etc/vereviz/zoa-edge-replicate/conf_backup.tar.zst.partial";
constexpr const char* reserve_path = "/etc/vereviz/zoa-edge-replicate/room_for_revert";
// Exists beside the archive when the saved site has tracks on the card.
constexpr const char* card_note_path = "/etc/vereviz/zoa-edge-replicate/audio_on_card";

template <class... Arguments>
bool warn(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
  log_warning(format, std::forward<Arguments>(arguments)...);
  return false;
}

// Goes on after a failure. What a killed service was writing beside them goes, too, where this account may remove it.
bool remove_files(const Paths& paths) {
  for (const std::string& path : paths) base::remove_leftovers(std::filesystem::path(path).parent_path());
  return std::ranges::count_if(paths, [](const std::string& path) { return !remove_file_if_exists(path); }) == 0;
}

bool add_file(archive* writer, const std::string& path) {
  struct stat status;
  // Only a file that is certainly missing may be left out: the revert deletes whatever the archive lacks.
  if (::stat(path.c_str(), &status) != 0) return errno == ENOENT || warn("Could not stat file, errno: {}", errno);
  const FileDescriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) return warn("Could not read file, {}: {}", errno_text(), path);
  const ArchiveEntry entry(archive_entry_new());
  archive_entry_copy_stat(entry.get(), &status);
  archive_entry_copy_pathname(entry.get(), path.c_str());
  if (archive_write_header(writer, entry.get()) != ARCHIVE_OK) {
    return warn("Failed to write archive header, {}: {}", error_text(writer), path);
  }
  std::array<char, 8192> buffer;
  while (const ssize_t length = TEMP_FAILURE_RETRY(::read(file.get(), buffer.data(), buffer.size()))) {
    if (length < 0) return warn("Could not read data from file, {}: {}", errno_text(), path);
    if (archive_write_data(writer, buffer.data(), length) != length) {
      return warn("Could not write data to archive: {}", error_text(writer));
    }
  }
  return true;
}

bool write_partial_archive() {
  FileDescriptor file;  // outlives the writer, which writes to it when it is freed
  const ArchiveWriter owned(archive_write_new());
  archive* const writer = owned.get();
  if (!writer || archive_write_add_filter_zstd(writer) != ARCHIVE_OK) {
    return warn("Could not set zstd compression filter.");
  }
  if (archive_write_set_format_ustar(writer) != ARCHIVE_OK) return warn("Could not set ustar format");
  if (archive_write_set_bytes_per_block(writer, archive_block_size) != ARCHIVE_OK) {
    return warn("Could not set block size");
  }
  file = FileDescriptor(::open(partial_path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0660));
  if (!file) return warn("Could not open backup archive for writing: {}", errno_text());
  if (archive_write_open_fd(writer, file.get()) != ARCHIVE_OK) {
    return warn("Could not open backup archive for writing: {}", error_text(writer));
  }
  const auto add = [writer](const std::string& path) { return add_file(writer, path); };
  if (std::ranges::all_of(get_transaction_files(), add) && archive_write_close(writer) == ARCHIVE_OK) return true;
  return warn("Failed to write backup archive");
}

bool name_archive() {
  if (std::rename(partial_path, archive_path) == 0) return true;
  log_error("Could not rename archive to final name: {}", errno_text());
  return false;
}

void remove_partial_archive() {
  if (config_transaction_partial_file_exists() && remove_file_if_exists(partial_path)) flush();
}

// The room of the old files is given up when they are replaced. Whatever stays after a revert could take it: "static/",
// or another program's files. A file of the same size keeps it.
bool reserve_room_for_revert() {
  off_t size = 0;
  for (const std::string& path : get_transaction_files()) {
    struct stat status;
    if (::stat(path.c_str(), &status) == 0) size += status.st_size + status.st_blksize;
  }
  if (size == 0) return true;
  const FileDescriptor reserve(::open(reserve_path, O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
  const int error = reserve ? ::posix_fallocate(reserve.get(), 0, size) : errno;
  return error == 0 || warn("Could not keep room for a revert: {}", std::generic_category().message(error));
}

bool note_audio_on_card() {
  if (!card_has_tracks()) return true;
  const FileDescriptor note(::open(card_note_path, O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
  return note || warn("Could not create {}: {}", card_note_path, errno_text());
}

// They go after the archive: until then a revert may need them.
bool remove_files_beside_archive() { return remove_files({reserve_path, card_note_path}); }

// The instant at which a transaction ends: all that the site now consists of must be on the disk before it.
bool remove_archive() {
  if (!flush() || !remove_file_if_exists(archive_path)) return false;
  flush();
  remove_files_beside_archive();
  return true;
}

bool begin() {
  if (config_transaction_file_exists()) {
    log_error("A transaction is open already: {} exists.", archive_path);
    return false;
  }
  if (!config_transaction_remove_leftovers() || !set_stray_card_stash_aside()) return false;
  if (!write_partial_archive() || !flush() || !name_archive()) {
    remove_partial_archive();
    return false;
  }
  if (reserve_room_for_revert() && note_audio_on_card() && flush() && content_stash_blocking()) return true;
  if (content_replace_from_stash_blocking()) remove_archive();
  return false;
}

bool commit() {
  if (!remove_archive()) return false;
  content_remove_stash_blocking();
  return true;
}

bool extract_archive() {
  const ArchiveReader owned(archive_read_new());
  archive* const reader = owned.get();
  if (!reader) return false;
  if (archive_read_support_filter_all(reader) != ARCHIVE_OK) {
    warn("Could not set archive to support all filters. Trying anyway...");
  }
  if (archive_read_support_format_all(reader) != ARCHIVE_OK) {
    warn("Could not set archive to support all formats. Trying anyway...");
  }
  if (archive_read_open_filename(reader, archive_path, archive_block_size) != ARCHIVE_OK) {
    log_error("Could not open backup archive: {}", error_text(reader));
    return false;
  }
  const Paths legal = get_transaction_files();
  const PermissionTable table(WithSettings::Yes);
  bool succeeded = true;
  archive_entry* entry;
  for (int read; (read = archive_read_next_header(reader, &entry)) != ARCHIVE_EOF;) {
    if (read != ARCHIVE_OK) return warn("Reading from archive failed: {}", error_text(reader));
    const char* const name = archive_entry_pathname(entry);
    const std::string path = name ? name : "";
    if (std::ranges::find(legal, path) == legal.end()) {
      log_error("Illegal file in backup archive: {}", path);
      return false;
    }
    const Placed placed = extract_file(reader, entry, path, *table.find(path), {.keeps_times = true});
    if (placed) continue;
    if (placed.error().kind == PlacementFailure::Kind::Reading) {
      log_error("Fatal archive error when attempting to write file from backup, {}: {}", path, placed.error().text);
      return false;
    }
    succeeded = warn("Could not successfully write file from backup, {}: {}", path, placed.error().text);
  }
  return succeeded;
}

// All that is new goes first, so that a full disk has room for the old. The old audio comes back last: should the
// store start after a failure, it would delete whatever its database doesn't name.
bool revert() {
  if (!config_transaction_file_exists()) return true;
  std::ranges::for_each(get_transaction_files(), remove_unfinished_file_beside);
  remove_file_if_exists(reserve_path);
  if (!remove_files(get_files_to_delete_on_revert())) return false;
  // A card that has turned read-only fails the revert, but must not leave the device without any site.
  const bool made_room = content_make_room_for_stash_blocking();
  return extract_archive() && content_replace_from_stash_blocking() && made_room && remove_archive();
}

}  // namespace

bool config_transaction_perform_sequence(Sequence sequence) {
  switch (sequence) {
    case Sequence::Begin:
      return begin();
    case Sequence::Commit:
      return commit();
    case Sequence::Revert:
      remove_partial_archive();
      return revert();
  }
  log_error("Unkown transaction sequence.");
  return false;
}

bool config_transaction_file_exists() { return exists(archive_path); }
bool config_transaction_partial_file_exists() { return exists(partial_path); }

bool config_transaction_misses_card() {
  // Before the stash is made, and when it is back in its place, the tracks show that the card is there.
  return exists(card_note_path) && !card_stash_exists() && !card_has_tracks();
}

bool config_transaction_remove_leftovers() { return remove_files_beside_archive() && remove_stray_flash_stash(); }

model::Outcome purge_leader_conf_files_blocking() {
  const bool purged = remove_files(get_leader_only_files());
  flush();
  return model::outcome_of(purged, model::ErrorReason::CouldNotRemoveConfigFiles);
}

}  // namespace zoa_edge_replicate::files
