#include "trackvault/storage/track_info.h"

#include <algorithm>
#include <array>
#include <endian.h>
#include <fcntl.h>
#include <filesystem>
#include <openssl/evp.h>
#include <sys/stat.h>
#include <unistd.h>

#include "audio_common/logging.h"
#include "base/file_descriptor.h"
#include "base/owned.h"
#include "json/json.h"
#include "json/utf8.h"
#include "trackvault/player/audio_source_decoder/file_info.h"
#include "trackvault/storage/storage_root.h"

namespace trackvault::storage {

namespace fs = std::filesystem;
namespace log = audio_common::log;
using base::FileDescriptor;
using std::chrono::nanoseconds;

namespace {

std::unexpected<std::error_code> system_error(int code = errno) {
  return std::unexpected(std::error_code(code, std::generic_category()));
}

struct OpenFile {
  FileDescriptor file;
  std::uint64_t size;

  // As many bytes as the buffer takes, fewer at the end of the file.
  std::expected<std::string_view, std::error_code> read(std::string& buffer, std::uint64_t offset) const {
    std::size_t got = 0;
    while (got < buffer.size()) {
      const ssize_t count = ::pread(file.get(), buffer.data() + got, buffer.size() - got, off_t(offset + got));
      if (count < 0 && errno != EINTR) return system_error();
      if (count == 0) break;
      if (count > 0) got += count;
    }
    return std::string_view(buffer).substr(0, got);
  }
};

std::expected<OpenFile, std::error_code> open_file(const std::string& path) {
  FileDescriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
  struct stat status;
  if (!file || ::fstat(file.get(), &status) != 0) return system_error();
  if (!S_ISREG(status.st_mode)) return system_error(EINVAL);
  return OpenFile{std::move(file), std::uint64_t(status.st_size)};
}

class Sha1 {
 public:
  Sha1() { ::EVP_DigestInit_ex(context_.get(), ::EVP_sha1(), nullptr); }
  void add(std::string_view bytes) { ::EVP_DigestUpdate(context_.get(), bytes.data(), bytes.size()); }
  std::string digits() {
    std::array<unsigned char, EVP_MAX_MD_SIZE> digest;
    unsigned size = 0;
    ::EVP_DigestFinal_ex(context_.get(), digest.data(), &size);
    return fmt::format("{:02x}", fmt::join(digest.begin(), digest.begin() + size, ""));
  }

 private:
  base::Owned<EVP_MD_CTX, ::EVP_MD_CTX_free> context_{::EVP_MD_CTX_new()};
};

bool is_audio_file(const fs::path& path) {
  constexpr std::array extensions{".flac", ".mp3", ".ogg", ".aac", ".wav"};
  return std::ranges::find(extensions, path.extension().string()) != extensions.end();
}

void collect_audio_files(const fs::path& folder, std::vector<std::string>& files) {
  constexpr std::string_view log_target = "tk_file_indexing::notify_index";
  std::vector<std::string> found;
  std::error_code error;
  for (auto entry = fs::directory_iterator(folder, error); !error && entry != fs::directory_iterator();
       entry.increment(error)) {
    std::string path = entry->path().string();
    if (json::valid_utf8(path) != path) {
      log::warn(log_target, "Failed to parse {} path_buf as str while preloading tracks",
                json::compact(json::valid_utf8(path)));
      continue;
    }
    std::error_code unknown;
    const fs::file_type type = entry->symlink_status(unknown).type();
    if (type == fs::file_type::directory) collect_audio_files(path, files);
    if (type == fs::file_type::regular && is_audio_file(path)) found.push_back(std::move(path));
  }
  if (error) {
    log::error(log_target, "Error reading dir {} message {}", json::compact(folder.string()), error.message());
  }
  if (found.empty()) return;
  // An original that can't be removed would lie there beside its track, and bring it back after each deletion.
  if (::faccessat(AT_FDCWD, folder.c_str(), W_OK | X_OK, AT_EACCESS) != 0) {
    const std::error_code reason(errno, std::generic_category());
    log::warn(log_target, "Not taking in the files in {}, since they can't be removed from there: {}", folder.string(),
              reason.message());
    return;
  }
  std::ranges::move(found, std::back_inserter(files));
}

}  // namespace

std::expected<std::string, std::error_code> file_signature(const std::string& path) {
  const auto file = open_file(path);
  if (!file) return std::unexpected(file.error());
  Sha1 sha1;
  std::string buffer(2048, '\0');
  const std::uint64_t size = file->size;
  // These offsets are part of the storage format: neither the middle nor the end.
  for (const std::uint64_t end : {std::uint64_t(0), size / 2 | 2047, size | 2047}) {
    const auto sample = file->read(buffer, end > 4095 ? end - 4095 : 0);
    if (!sample) return std::unexpected(sample.error());
    sha1.add(*sample);
  }
  const std::uint64_t little_endian = htole64(size);
  sha1.add({reinterpret_cast<const char*>(&little_endian), sizeof little_endian});
  return sha1.digits();
}

std::expected<std::string, std::error_code> whole_file_signature(const std::string& path) {
  const auto file = open_file(path);
  if (!file) return std::unexpected(file.error());
  Sha1 sha1;
  std::string buffer(256 << 10, '\0');
  for (std::uint64_t offset = 0;;) {
    const auto part = file->read(buffer, offset);
    if (!part) return std::unexpected(part.error());
    if (part->empty()) return sha1.digits();
    sha1.add(*part);
    offset += part->size();
  }
}

std::expected<bool, std::error_code> have_same_contents(const std::string& path, const std::string& other_path) {
  const auto file = open_file(path), other = open_file(other_path);
  if (!file) return std::unexpected(file.error());
  if (!other) return std::unexpected(other.error());
  if (file->size != other->size) return false;
  std::string buffer(256 << 10, '\0'), other_buffer(buffer);
  for (std::uint64_t offset = 0;;) {
    const auto part = file->read(buffer, offset), other_part = other->read(other_buffer, offset);
    if (!part) return std::unexpected(part.error());
    if (!other_part) return std::unexpected(other_part.error());
    if (*part != *other_part) return false;
    if (part->empty()) return true;
    offset += part->size();
  }
}

std::expected<tk_shared::Track, std::error_code> read_track_info(const std::string& path,
                                                                 const std::optional<std::string>& tag) {
  auto signature = file_signature(path);
  if (!signature) return std::unexpected(signature.error());
  std::error_code error;
  const std::uint64_t size = fs::file_size(path, error);
  if (error) return std::unexpected(error);

  auto info = player::audio_source_decoder::read_file_info(path);
  const fs::path whole = path;
  tk_shared::Track track{
      .filename = whole.filename(),
      .tags = {tag ? *tag : whole.parent_path().filename().string()},
      .signature = std::move(*signature),
      .size_bytes = size,
      .metadata = {std::move(info.tags.title), std::move(info.tags.artist), std::move(info.tags.album)},
      .duration = std::uint64_t(nanoseconds(info.duration.value_or(std::chrono::seconds(0))).count()),
  };
  split_artist_from_title(track.metadata);
  return track;
}

std::vector<std::string> find_preload_files(const std::string& root) {
  std::vector<std::string> files;
  const std::string folder = root + "/preload";
  if (!make_folder(folder)) collect_audio_files(folder, files);
  return files;
}

}  // namespace trackvault::storage
