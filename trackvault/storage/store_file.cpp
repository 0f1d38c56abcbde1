#include "trackvault/storage/store_file.h"

#include <fcntl.h>
#include <filesystem>
#include <sys/sendfile.h>
#include <unistd.h>

#include "audio_common/uuid.h"
#include "base/file_descriptor.h"
#include "base/files.h"
#include "trackvault/storage/storage_root.h"
#include "trackvault/storage/track_info.h"

namespace trackvault::storage {

namespace fs = std::filesystem;
using base::FileDescriptor;

namespace {

std::error_code system_error() { return {errno, std::generic_category()}; }

std::error_code copy_through_memory(int from, int to) {
  std::string buffer(256 << 10, '\0');
  for (;;) {
    const ssize_t got = ::read(from, buffer.data(), buffer.size());
    if (got == 0) return {};
    if (got < 0 && errno != EINTR) return system_error();
    if (got < 0) continue;
    const auto written = base::write_all(to, {buffer.data(), std::size_t(got)});
    if (!written) return written.error();
  }
}

std::error_code copy_contents(int from, int to) {
  for (;;) {
    const ssize_t copied = ::sendfile(to, from, nullptr, 4 << 20);
    if (copied == 0) return {};
    if (copied > 0 || errno == EINTR) continue;
    // Not every file system lets the kernel copy by itself.
    return errno == EINVAL || errno == ENOSYS ? copy_through_memory(from, to) : system_error();
  }
}

// Through "upload", so that nothing incomplete ever has a track's name.
std::error_code copy_into_place(const std::string& root, const std::string& path, const std::string& target,
                                const std::string& database) {
  const std::string upload = root + "/upload";
  if (const auto error = make_folder(upload)) return error;
  const std::string copy = upload + "/" + text(audio_common::random_uuid());
  std::error_code error, ignored;
  const std::uint64_t size = fs::file_size(path, error);
  if (error) return error;
  const auto free = free_space(upload, database);
  if (!free) return free.error();
  if (*free < size) return std::make_error_code(std::errc::no_space_on_device);
  error = copy_file(path, copy);
  if (!error) fs::rename(copy, target, error);
  if (error) fs::remove(copy, ignored);
  return error;
}

std::error_code put_into_place(const std::string& root, const std::string& path, const std::string& target,
                               Original original, const std::string& database) {
  const std::string folder = target.substr(0, target.rfind('/')), tracks = root + "/tracks";
  std::error_code ignored;
  const bool is_new_folder = !fs::exists(folder, ignored);
  for (const std::string& needed : {tracks, folder}) {
    if (const auto error = make_folder(needed)) return error;
  }
  for (const std::string& changed : {tracks, root}) {
    if (!is_new_folder) break;
    if (const auto error = sync_folder(changed)) return error;
  }
  const bool is_taken = original == Original::taken;
  if ((is_taken ? ::rename(path.c_str(), target.c_str()) : ::link(path.c_str(), target.c_str())) != 0) {
    // The store moved to the card meanwhile, or the card's file system knows no links.
    const bool copying_helps = errno == EXDEV || (!is_taken && errno != ENOENT && errno != ENOSPC && errno != EIO);
    if (!copying_helps) return system_error();
    if (const auto error = copy_into_place(root, path, target, database)) return error;
    if (is_taken) fs::remove(path, ignored);
  }
  const FileDescriptor file(::open(target.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
  if (!file || ::fsync(file.get()) != 0) return system_error();
  return sync_folder(folder);
}

}  // namespace

std::error_code copy_file(const std::string& from, const std::string& to) {
  const FileDescriptor source(::open(from.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
  if (!source) return system_error();
  FileDescriptor copy(::open(to.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NOFOLLOW, 0666));
  if (!copy) return system_error();
  std::error_code error = copy_contents(source.get(), copy.get());
  if (!error && (::fsync(copy.get()) != 0 || ::close(copy.release()) != 0)) error = system_error();
  if (error) ::unlink(to.c_str());
  return error;
}

std::error_code store_file(const std::string& root, const std::string& path, tk_shared::Track& track, Original original,
                           const std::string& database) {
  std::expected<std::string, std::error_code> name = track.signature.value_or("");
  for (const bool is_sampled : {true, false}) {
    if (!is_sampled) name = whole_file_signature(path);
    if (!name) return name.error();
    if (!is_stored_file_name(*name)) return std::make_error_code(std::errc::invalid_argument);
    track.signature = *name;

    const std::string target = track_file_path(root, *name);
    if (!has_track_file(root, *name)) return put_into_place(root, path, target, original, database);
    const auto is_same = have_same_contents(path, target);
    if (!is_same) return is_same.error();
    if (!*is_same) continue;
    std::error_code error;
    if (original == Original::taken) fs::remove(path, error);
    return error;
  }
  return std::make_error_code(std::errc::file_exists);
}

}  // namespace trackvault::storage
