#include "zoa-edge-replicate/files/placement.h"

#include <array>
#include <fcntl.h>
#include <filesystem>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include "base/at_end.h"
#include "base/file_descriptor.h"
#include "base/files.h"
#include "glib_support/log.h"
#include "zoa-edge-replicate/files/archives.h"
#include "zoa-edge-replicate/files/file_system.h"

namespace zoa_edge_replicate::files {

using namespace glib_support;
namespace fs = std::filesystem;
using base::FileDescriptor;
using Kind = PlacementFailure::Kind;

namespace {

// One name for all, so that what a power cut leaves is found again.
constexpr const char* unfinished_name = ".being-restored";

std::unexpected<PlacementFailure> failure(Kind kind, std::string text = errno_text()) {
  return std::unexpected(PlacementFailure{kind, std::move(text)});
}

// With errno set where it can't be opened.
FileDescriptor open_parent(const fs::path& path, const AllowedPath& record) {
  constexpr int flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
  const fs::path parent = path.parent_path();
  if (parent.native().size() < record.path.size()) return FileDescriptor(::open(parent.c_str(), flags));
  FileDescriptor folder(::open(std::string(record.path).c_str(), flags));
  for (const fs::path& name : fs::path(parent.native().substr(record.path.size()))) {
    if (folder) folder = FileDescriptor(::openat(folder.get(), name.c_str(), flags | O_NOFOLLOW));
  }
  return folder;
}

// FAT knows neither: there they are the mount's.
Placed set_group_and_mode(int fd, const std::string& path, const AllowedPath& record) {
  const auto refused = failure(Kind::Permissions, {});
  struct statfs file_system;
  if (::fstatfs(fd, &file_system) != 0) {
    log_error("Failed to statfs at {}: {}", path, errno_text());
    return refused;
  }
  if (file_system.f_type == MSDOS_SUPER_MAGIC) return {};
  if (::fchown(fd, -1, record.group) != 0) {
    const auto failed = failure(Kind::Permissions);
    log_error("Could not set group for {}.", path);
    return failed;
  }
  if (::fchmod(fd, record.mode) != 0) {
    const auto failed = failure(Kind::Permissions);
    log_error("Could not set file permission for {}.", path);
    return failed;
  }
  return {};
}

Placed copy_data(archive* reader, archive_entry* entry, int fd, const Extraction& how) {
  std::array<char, 64 << 10> buffer;
  const la_int64_t size = archive_entry_size(entry);
  la_int64_t copied = 0;
  while (const la_ssize_t length = archive_read_data(reader, buffer.data(), buffer.size())) {
    if (how.is_cancelled()) return failure(Kind::Cancelled, {});
    if (length < 0) return failure(Kind::Reading, error_text(reader));
    const auto written = base::write_all(fd, {buffer.data(), static_cast<std::size_t>(length)});
    if (!written) return failure(Kind::Writing, written.error().message());
    copied += length;
    // A sparse map may lead beyond the size that was admitted.
    if (copied > size) return failure(Kind::Reading, "more data than its header says");
  }
  // The reader fills the holes of a sparse file, but for one at its end.
  if (copied < size && ::ftruncate(fd, size) != 0) return failure(Kind::Writing);
  return {};
}

}  // namespace

Placed make_directory(const std::string& path, const AllowedPath& record) {
  const fs::path place = without_final_slash(path);
  const FileDescriptor parent = open_parent(place, record);
  if (!parent) return failure(Kind::Writing);
  const fs::path name = place.filename();
  if (::mkdirat(parent.get(), name.c_str(), record.mode) != 0)
    return errno == EEXIST ? Placed() : failure(Kind::Writing);
  const FileDescriptor made(::openat(parent.get(), name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!made) return failure(Kind::Writing);
  return set_group_and_mode(made.get(), path, record);
}

Placed extract_file(archive* reader, archive_entry* entry, const std::string& path, const AllowedPath& record,
                    const Extraction& how) {
  const FileDescriptor parent = open_parent(path, record);
  if (!parent) return failure(Kind::Writing);
  const auto create = [&] {
    return FileDescriptor(::openat(parent.get(), unfinished_name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  };
  const auto remove_unfinished = [&] { return ::unlinkat(parent.get(), unfinished_name, 0) == 0; };
  FileDescriptor file = create();
  if (!file && errno == EEXIST && remove_unfinished()) file = create();
  if (!file) return failure(Kind::Writing);
  bool is_in_place = false;
  const base::AtEnd clean_up([&] { is_in_place || remove_unfinished(); });

  if (const Placed copied = copy_data(reader, entry, file.get(), how); !copied) return copied;
  if (const Placed set = set_group_and_mode(file.get(), path, record); !set) return set;
  const timespec times[] = {{0, UTIME_OMIT}, {archive_entry_mtime(entry), archive_entry_mtime_nsec(entry)}};
  if (how.keeps_times && ::futimens(file.get(), times) != 0) return failure(Kind::Writing);
  if (::close(file.release()) != 0) return failure(Kind::Writing);
  is_in_place = ::renameat(parent.get(), unfinished_name, parent.get(), fs::path(path).filename().c_str()) == 0;
  return is_in_place ? Placed() : failure(Kind::Writing);
}

bool has_name_of_unfinished_file(const std::string& path) {
  return fs::path(without_final_slash(path)).filename() == unfinished_name;
}

void remove_unfinished_file_beside(const std::string& path) {
  const std::string unfinished = fs::path(path).replace_filename(unfinished_name);
  if (exists(unfinished)) remove_file_if_exists(unfinished);
}

}  // namespace zoa_edge_replicate::files
