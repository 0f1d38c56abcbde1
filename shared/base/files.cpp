#include "base/files.h"

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <dirent.h>
#include <fcntl.h>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/file_descriptor.h"
#include "base/owned.h"

namespace base {

namespace {

using Result = std::expected<void, std::error_code>;

std::unexpected<std::error_code> system_error(int code = errno) {
  return std::unexpected(std::error_code(code, std::generic_category()));
}

struct Place {
  std::string directory, name;
};
Place place_of(const std::string& path) {
  const auto slash = path.rfind('/');
  if (slash == path.npos) return {".", path};
  return {path.substr(0, slash + 1), path.substr(slash + 1)};
}

// A new content is written in a directory of its own beside the target. It is locked as long as its
// writer lives, so that what a power cut left behind can be told from another process's work.
constexpr std::string_view prefix = ".atomicwrite";
constexpr const char* temporary_name = "tmpfile.tmp";

class TemporaryDirectory {
 public:
  TemporaryDirectory(int parent, const std::string& parent_path) : parent_(parent) {
    // Until it is locked, whoever removes leftovers takes it for one: then another is made.
    do {
      std::string path = parent_path + "/" + std::string(prefix) + "XXXXXX";
      name_.clear();
      fd_ = FileDescriptor();
      if (!::mkdtemp(path.data())) return;
      name_ = path.substr(path.rfind('/') + 1);
      fd_ = FileDescriptor(::openat(parent, name_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW));
      if (fd_) ::flock(fd_.get(), LOCK_EX);
    } while (::faccessat(parent, name_.c_str(), F_OK, 0) != 0 && errno == ENOENT);
  }
  TemporaryDirectory(const TemporaryDirectory&) = delete;
  ~TemporaryDirectory() {
    const int error = errno;  // the caller still reports it
    if (fd_) ::unlinkat(fd_.get(), temporary_name, 0);
    if (!name_.empty()) ::unlinkat(parent_, name_.c_str(), AT_REMOVEDIR);
    errno = error;
  }
  bool ok() const { return bool(fd_); }
  int fd() const { return fd_.get(); }

 private:
  int parent_;
  std::string name_;
  FileDescriptor fd_;
};

void remove_leftover(int parent, const char* name) {
  const FileDescriptor directory(::openat(parent, name, O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW));
  if (!directory || ::flock(directory.get(), LOCK_EX | LOCK_NB) != 0) return;
  ::unlinkat(directory.get(), temporary_name, 0);
  ::unlinkat(parent, name, AT_REMOVEDIR);
}

// An unprivileged service may not give a file away; it then keeps what it can.
void keep_owner_and_mode(int parent, const std::string& name, int fd) {
  struct stat old;
  if (::fstatat(parent, name.c_str(), &old, AT_SYMLINK_NOFOLLOW) != 0 || !S_ISREG(old.st_mode)) return;
  const bool owner_kept = ::fchown(fd, old.st_uid, old.st_gid) == 0;
  const bool group_kept = owner_kept || ::fchown(fd, -1, old.st_gid) == 0;
  // What the old group was allowed is not for another one.
  ::fchmod(fd, old.st_mode & (group_kept ? 07777 : 07707));
}

Result write_and_rename(const Place& place, std::string_view content, std::optional<FileMode> mode) {
  const FileDescriptor parent(::open(place.directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!parent) return system_error();
  static std::mutex mutex;
  static std::set<std::string> cleaned;
  {
    std::lock_guard lock(mutex);
    if (cleaned.insert(place.directory).second) remove_leftovers(place.directory);
  }

  const TemporaryDirectory temporary(parent.get(), place.directory);
  if (!temporary.ok()) return system_error();
  FileDescriptor file(::openat(temporary.fd(), temporary_name, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
  if (!file) return system_error();
  if (const Result written = write_all(file.get(), content); !written) return written;
  keep_owner_and_mode(parent.get(), place.name, file.get());
  // Nobody else could open it meanwhile: its directory admits its owner only.
  if (mode && ::fchmod(file.get(), mode_t(*mode)) != 0) return system_error();
  if (::fsync(file.get()) != 0) return system_error();
  if (::close(file.release()) != 0) return system_error();
  if (::renameat(temporary.fd(), temporary_name, parent.get(), place.name.c_str()) != 0) return system_error();
  if (::fsync(temporary.fd()) != 0 || ::fsync(parent.get()) != 0) return system_error();
  return {};
}

struct Writers {
  std::mutex mutex;
  Snapshot written{};
};

// One entry per path for the life of the process: the files of settings and state are few.
Writers& writers_of(const std::string& path) {
  static std::mutex mutex;
  static std::map<std::string, std::unique_ptr<Writers>> all;
  std::lock_guard lock(mutex);
  auto& writers = all[path];
  if (!writers) writers = std::make_unique<Writers>();
  return *writers;
}

Result replace(const std::string& path, std::string_view content, Snapshot snapshot, std::optional<FileMode> mode) {
  Writers& writers = writers_of(path);
  std::lock_guard lock(writers.mutex);
  if (snapshot < writers.written) return {};
  const Result result = write_and_rename(place_of(path), content, mode);
  if (result) writers.written = snapshot;
  return result;
}

}  // namespace

Result write_all(int fd, std::string_view content) {
  while (!content.empty()) {
    const auto written = ::write(fd, content.data(), content.size());
    if (written < 0 && errno != EINTR) return system_error();
    if (written > 0) content.remove_prefix(written);
  }
  return {};
}

std::expected<std::string, std::error_code> read_file(const std::string& path, std::size_t cap) {
  const FileDescriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) return system_error();
  struct stat status;
  if (::fstat(file.get(), &status) != 0) return system_error();
  if (S_ISREG(status.st_mode) && std::uint64_t(status.st_size) > cap) return system_error(EFBIG);

  // The file may grow meanwhile, and files of the kernel tell no size.
  std::string content(std::min<std::size_t>(status.st_size + 1, cap + 1), '\0');
  std::size_t size = 0;
  for (;;) {
    if (size == content.size()) {
      if (size > cap) return system_error(EFBIG);
      content.resize(std::min(std::max<std::size_t>(2 * size, 4096), cap + 1));
    }
    const auto got = ::read(file.get(), content.data() + size, content.size() - size);
    if (got < 0 && errno != EINTR) return system_error();
    if (got == 0) break;
    if (got > 0) size += got;
  }
  if (size > cap) return system_error(EFBIG);
  content.resize(size);
  return content;
}

void MappedFile::Unmap::operator()(char* begin) const { ::munmap(begin, size); }

std::expected<MappedFile, std::error_code> MappedFile::open(const std::string& path) {
  MappedFile result;
  const FileDescriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  struct stat status;
  if (file && ::fstat(file.get(), &status) == 0 && std::uint64_t(status.st_size) <= largest_file) {
    const std::size_t size = status.st_size;
    void* const begin = ::mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file.get(), 0);
    if (begin != MAP_FAILED) result.mapped_ = {static_cast<char*>(begin), Unmap{size}};
    // Every page now: one that the disk can't give would later be a signal that ends the process.
    if (result.mapped_ && ::madvise(begin, size, MADV_POPULATE_READ) == 0) return result;
    result.mapped_.reset();
  }
  // An empty file, a kernel before 5.14, or a fault that reading will name.
  auto copy = read_file(path);
  if (!copy) return std::unexpected(copy.error());
  result.copy_ = std::move(*copy);
  return result;
}

Snapshot next_snapshot() {
  static std::atomic<std::uint64_t> last{0};
  return Snapshot(++last);
}

Result replace_file(const std::string& path, std::string_view content, Snapshot snapshot) {
  return replace(path, content, snapshot, std::nullopt);
}

Result replace_file(const std::string& path, std::string_view content, FileMode mode, Snapshot snapshot) {
  return replace(path, content, snapshot, mode);
}

void remove_leftovers(const std::string& folder) {
  const Owned<DIR, ::closedir> entries(::opendir(folder.c_str()));
  if (!entries) return;
  while (const dirent* entry = ::readdir(entries.get())) {
    const std::string_view name = entry->d_name;
    if (name.starts_with(prefix) && name.size() == prefix.size() + 6)
      remove_leftover(::dirfd(entries.get()), entry->d_name);
  }
}

Result remove_file(const std::string& path) {
  const Place place = place_of(path);
  const FileDescriptor parent(::open(place.directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!parent || ::unlinkat(parent.get(), place.name.c_str(), 0) != 0 || ::fsync(parent.get()) != 0) {
    return system_error();
  }
  return {};
}

}  // namespace base
