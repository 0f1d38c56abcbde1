#include "platform/sound_card/recording.h"

#include <cstring>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform::sound_card {

namespace {

struct WavHeader {
  char riff[4] = {'R', 'I', 'F', 'F'};
  std::uint32_t riff_length = 0;
  char wave_format[8] = {'W', 'A', 'V', 'E', 'f', 'm', 't', ' '};
  std::uint32_t format_length = 16;
  std::uint16_t format = 1;
  std::uint16_t channels = 0;
  std::uint32_t rate = 0;
  std::uint32_t bytes_per_second = 0;
  std::uint16_t bytes_per_frame = 0;
  std::uint16_t bits = 16;
  char data[4] = {'d', 'a', 't', 'a'};
  std::uint32_t data_length = 0;
};
static_assert(sizeof(WavHeader) == 44);

constexpr unsigned most_seconds = 600;

}  // namespace

Recording::~Recording() {
  if (file_ >= 0) ::close(file_);
}

bool Recording::open(const std::string& folder, unsigned subdevice) {
  if (folder.empty()) return true;
  path_ = path_of(folder, subdevice);
  previous_ = path_.substr(0, path_.rfind('.')) + ".previous.wav";
  file_ = ::open(path_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644);
  return file_ < 0 || ::flock(file_, LOCK_EX | LOCK_NB) == 0;
}

void Recording::start(unsigned channels, unsigned rate) {
  channels_ = channels;
  rate_ = rate;
  if (file_ < 0) return;
  WavHeader old;
  const bool continues =
      ::pread(file_, &old, sizeof old, 0) == sizeof old && old.channels == channels && old.rate == rate;
  if (!continues) return begin_anew();
  length_ = old.data_length;
}

std::string Recording::path_of(const std::string& folder, unsigned subdevice) {
  return folder + "/subdevice-" + std::to_string(subdevice) + ".wav";
}

// A lock of the other kind, which can be asked about without taking it.
void Recording::mark_played() {
  struct flock lock {};
  lock.l_type = F_WRLCK;
  ::fcntl(file_, F_OFD_SETLK, &lock);
}

bool Recording::is_played(const std::string& path) {
  const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
  struct flock lock {};
  const bool played = file >= 0 && ::fcntl(file, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
  if (file >= 0) ::close(file);
  return played;
}

void Recording::begin_anew() {
  length_ = 0;
  if (::ftruncate(file_, 0) == 0) write_header();
}

void Recording::append(const std::byte* bytes, std::size_t count) {
  if (file_ < 0 || count == 0) return;
  if (length_ / (2 * channels_ * rate_) >= most_seconds) {
    // The lock stays with the file, so the old one is copied by name only and a new one locked in its place.
    ::rename(path_.c_str(), previous_.c_str());
    const int next = ::open(path_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644);
    if (next < 0) return;
    ::flock(next, LOCK_EX | LOCK_NB);
    ::close(file_);
    file_ = next;
    mark_played();
    begin_anew();
  }
  const ssize_t written = ::pwrite(file_, bytes, count, static_cast<off_t>(sizeof(WavHeader) + length_));
  if (written <= 0) return;
  length_ += static_cast<std::uint32_t>(written);
  write_header();
}

void Recording::write_header() {
  WavHeader header;
  header.riff_length = static_cast<std::uint32_t>(sizeof header - 8 + length_);
  header.channels = static_cast<std::uint16_t>(channels_);
  header.rate = rate_;
  header.bytes_per_frame = static_cast<std::uint16_t>(2 * channels_);
  header.bytes_per_second = rate_ * header.bytes_per_frame;
  header.data_length = length_;
  if (::pwrite(file_, &header, sizeof header, 0) < 0) return;
}

}  // namespace platform::sound_card
