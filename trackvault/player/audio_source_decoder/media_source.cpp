#include "trackvault/player/audio_source_decoder/media_source.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <system_error>
#include <unistd.h>

#include "base/file_descriptor.h"

namespace trackvault::player::audio_source_decoder {

namespace {

// No error of the system says anything about the file's data: the card may be pulled or unmounted, or the program
// short of descriptors.
DecoderError system_error(int code = errno) {
  return {DecoderError::Kind::FetchEncodedAudio, std::error_code(code, std::system_category()).message()};
}

class FileSource final : public MediaSource {
 public:
  FileSource(base::FileDescriptor file, std::uint64_t length) : file_(std::move(file)), length_(length) {}

  std::expected<std::size_t, DecoderError> read(std::span<std::byte> buffer) override {
    for (;;) {
      const ssize_t count = ::read(file_.get(), buffer.data(), buffer.size());
      if (count >= 0) return static_cast<std::size_t>(count);
      if (errno != EINTR) return std::unexpected(system_error());
    }
  }
  std::optional<std::uint64_t> length() const override { return length_; }
  bool seek(std::uint64_t offset) override { return ::lseek(file_.get(), static_cast<off_t>(offset), SEEK_SET) >= 0; }

 private:
  const base::FileDescriptor file_;
  const std::uint64_t length_;
};

}  // namespace

std::expected<std::unique_ptr<MediaSource>, DecoderError> open_file(const std::string& path) {
  // Without waiting: a pipe under a track's name would hold the thread for ever.
  base::FileDescriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  struct stat status;
  if (!file || ::fstat(file.get(), &status) != 0) return std::unexpected(system_error());
  if (!S_ISREG(status.st_mode))
    return std::unexpected(DecoderError{DecoderError::Kind::Unsupported, "not a regular file"});
  return std::make_unique<FileSource>(std::move(file), static_cast<std::uint64_t>(status.st_size));
}

}  // namespace trackvault::player::audio_source_decoder
