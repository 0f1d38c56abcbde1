#include "platform/sound_card/capture.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/sound_card/recording.h"

namespace platform::sound_card {

namespace {

constexpr std::uint64_t recording_header = 44;

}  // namespace

Capture::Capture(std::string path, bool loopback)
    : path_(std::move(path)), loopback_(loopback), offset_(recording_header) {
  if (loopback_) return;
  file_ = ::open(path_.c_str(), O_RDONLY | O_CLOEXEC);
  struct {
    char name[4];
    std::uint32_t length;
    std::uint16_t format, channels;
    std::uint32_t rate;
  } chunk;
  for (std::uint64_t at = 12; ::pread(file_, &chunk, sizeof chunk, at) == sizeof chunk;
       at += 8 + (chunk.length + 1ull) / 2 * 2) {
    offset_ = at + 8;
    if (std::memcmp(chunk.name, "data", 4) == 0) break;
    if (std::memcmp(chunk.name, "fmt ", 4) != 0) continue;
    channels = chunk.channels;
    rate = chunk.rate;
  }
}

Capture::~Capture() {
  if (file_ >= 0) ::close(file_);
}

void Capture::start() {
  if (loopback_) offset_ += waiting();
}

std::uint64_t Capture::waiting() {
  struct stat status {};
  const auto rest = [&] {
    return ::fstat(file_, &status) == 0 ? std::max<std::uint64_t>(status.st_size, offset_) - offset_ : 0;
  };
  if (const std::uint64_t bytes = rest(); bytes > 0 || !loopback_) return bytes;
  // A recording may not be there yet, or have been begun anew.
  struct stat named;
  if (::stat(path_.c_str(), &named) != 0) return 0;
  if (file_ >= 0 && named.st_ino == status.st_ino && std::uint64_t(named.st_size) >= offset_) return 0;
  if (file_ >= 0) ::close(file_);
  file_ = ::open(path_.c_str(), O_RDONLY | O_CLOEXEC);
  offset_ = recording_header;
  return rest();
}

void Capture::read(std::byte* bytes, std::size_t count) {
  std::memset(bytes, 0, count);
  // The player writes in lumps, by a clock of its own: a tenth of a second stays in hand.
  const std::uint64_t there = waiting();
  if (!flowing_ && loopback_ && there < count + 2 * channels * rate / 10 && Recording::is_played(path_)) return;
  flowing_ = there >= count;
  offset_ += std::max<ssize_t>(::pread(file_, bytes, std::min<std::uint64_t>(count, there), offset_), 0);
}

}  // namespace platform::sound_card
