// Whole files: read under a size cap, replaced as one step. Blocking: a program with tasks calls them on its
// blocking pool, or where no task runs (start-up, upgrade, end). Any thread may.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <string>
#include <string_view>
#include <system_error>

namespace base {

inline constexpr std::size_t largest_file = 256 << 20;

// Fails with file_too_large beyond the cap; std::errc::no_such_file_or_directory tells a missing file.
std::expected<std::string, std::error_code> read_file(const std::string& path, std::size_t cap = largest_file);

// A large file's text for a short time, without a copy where the system allows: taking fresh memory for megabytes costs
// as much as parsing them. Only for files that are replaced and never changed in place.
class MappedFile {
 public:
  static std::expected<MappedFile, std::error_code> open(const std::string& path);  // fails as read_file does
  std::string_view text() const {
    return mapped_ ? std::string_view(mapped_.get(), mapped_.get_deleter().size) : copy_;
  }

 private:
  struct Unmap {
    std::size_t size;
    void operator()(char* begin) const;
  };
  std::unique_ptr<char, Unmap> mapped_;
  std::string copy_;
};

// Says which of two contents of one file is the newer one. Take it together with the content, under
// the lock that guards the content: writing may then happen later, and on any thread.
enum class Snapshot : std::uint64_t {};
Snapshot next_snapshot();

// Replaces the file: after a crash or power cut it holds the old or the new content, whole. Owner,
// group and mode stay. Writers of one path take turns; a content older than what was written by this
// process is passed over as success, since what is there already includes it. After an error the file
// is whole, but the new one may be in place and not yet durable; the same snapshot may be tried again.
std::expected<void, std::error_code> replace_file(const std::string& path, std::string_view content,
                                                  Snapshot snapshot = next_snapshot());

// The same, and the file has this mode from its first instant, whatever it had and whatever the umask says.
enum class FileMode : unsigned {};
std::expected<void, std::error_code> replace_file(const std::string& path, std::string_view content, FileMode mode,
                                                  Snapshot snapshot = next_snapshot());

// Whoever deletes the files of a folder calls this, too: a writer that was killed leaves its half of a content there,
// with whatever secrets the file had. What another process is writing stays.
void remove_leftovers(const std::string& folder);

// After success the file stays away, also after a power cut. A file that isn't there is an error.
std::expected<void, std::error_code> remove_file(const std::string& path);

// To an open file, from where it stands. Goes on after signals and partial writes.
std::expected<void, std::error_code> write_all(int fd, std::string_view content);

}  // namespace base
