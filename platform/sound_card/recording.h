// The WAV file of one subdevice. It continues an earlier recording of the same form, and it is locked
// while it is open: that is how two programs find each other on the same subdevice.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace platform::sound_card {

class Recording {
 public:
  Recording() = default;
  Recording(const Recording&) = delete;
  ~Recording();

  // False when another program holds the file. An empty folder: nothing is kept.
  bool open(const std::string& folder, unsigned subdevice);
  void start(unsigned channels, unsigned rate);
  // From now until its end, others see that it is played.
  void mark_played();
  void append(const std::byte* bytes, std::size_t count);

  static std::string path_of(const std::string& folder, unsigned subdevice);
  static bool is_played(const std::string& path);

 private:
  void begin_anew();
  void write_header();

  std::string path_, previous_;
  int file_ = -1;
  std::uint32_t length_ = 0;  // bytes of sound in the file
  unsigned channels_ = 0, rate_ = 0;
};

}  // namespace platform::sound_card
