// What a capture device hears: a WAV file of 16-bit samples, and silence where that has nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace platform::sound_card {

class Capture {
 public:
  // A loopback hears what is added to the file from its start on, a microphone the whole file.
  Capture(std::string path, bool loopback);
  Capture(const Capture&) = delete;
  ~Capture();

  // The device has this one format: the file's, or the loopbacks' own.
  unsigned channels = 2, rate = 48000;

  void start();
  void read(std::byte* bytes, std::size_t count);

 private:
  std::uint64_t waiting();

  const std::string path_;
  const bool loopback_;
  int file_ = -1;
  std::uint64_t offset_ = 0;
  bool flowing_ = false;
};

}  // namespace platform::sound_card
