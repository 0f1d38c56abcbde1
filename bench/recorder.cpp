// The two parts of recorder.py that need C++; each prints at last the seconds of processor that it took.
//
//   recorder_bench write AAC FOLDER CONTAINER [KEY]   a file of AAC from the pre-buffer into segments of 15 s
//   recorder_bench loop PACKETS                       the bare system calls that the audio reader needs for so many
#include <ctime>
#include <fcntl.h>
#include <fmt/core.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "base/files.h"
#include "recorder/takebox_av/buffer/packet_buffer.h"
#include "recorder/takebox_av/process_setup.h"
#include "recorder/takebox_av/recording/recording_control.h"
#include "recorder/takebox_av/tests/support.h"

namespace {

using namespace recorder;

double processor_seconds() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

// Fills the buffer a segment's worth at a time, as no thread does here; that counts too.
class Feeder {
 public:
  Feeder(std::string_view adts, PacketBuffer& buffer) : rest_(adts), buffer_(buffer) {}

  void feed() {
    while (!rest_.empty() && buffer_.figures().duration_us < 16 * second) {
      const auto* header = reinterpret_cast<const std::uint8_t*>(rest_.data());
      const int size = (header[3] & 3) << 11 | header[4] << 3 | header[5] >> 5;
      const std::int64_t begin = now_;
      now_ = ++packets_ * 1024 * second / 48000;
      Packet packet = packet_of({begin, now_ - begin, 0, size - 7, true, second});
      std::copy(header + 7, header + size, packet->data);
      buffer_.push(std::move(packet), 0);
      rest_.remove_prefix(size);
      if (rest_.empty()) buffer_.push(nullptr, 0);
    }
  }

 private:
  std::string_view rest_;
  PacketBuffer& buffer_;
  std::int64_t packets_ = 0, now_ = 0;
};

// Names a new file for each segment.
struct Folder : output_interface {
  Folder(const char* folder, Feeder& source) : output_interface{}, path(folder), feeder(source) {
    constexpr auto yes = [](auto...) -> gboolean { return true; };
    remove_stop_callback = [](auto...) {};
    set_stop_callback = [](auto...) {};
    ready_for_shutdown = yes;
    wait_for_startup = yes;
    set_segment_stop_time = yes;
    set_recording_stop_time = yes;
    create_recording = [](auto...) { return "V1"; };
    start_new_segment = [](auto...) { return g_strdup("segment"); };
    get_segment_filename = [](output_interface* table, const char*, gboolean*) {
      auto& self = static_cast<Folder&>(*table);
      self.feeder.feed();
      return g_strdup_printf("%s/%d", self.path, self.segments++);
    };
  }
  const char* path;
  Feeder& feeder;
  int segments = 0;
};

double write_segments(const char* file, const char* folder, const char* container, const char* key) {
  const std::string adts = base::read_file(file).value();
  prepare_process().value();
  const double begin = processor_seconds();
  MemoryControl memory({}, INT64_MAX, {});
  PacketBuffer buffer(0, 0, 1, false, &memory);
  Feeder feeder(adts, buffer);
  feeder.feed();
  Folder output(folder, feeder);
  const auto audio =
      settings_of({{"codec", "aac"}, {"samplerate", "48000"}, {"nbrofchannels", "1"}, {"extradata", "\x11\x88"}});
  takebox_av_parameters parameters{.recording_id = "bench",
                                   .container_format = container,
                                   .audio_settings = audio.get(),
                                   .stream_count = 1,
                                   .packet_buffer = &buffer,
                                   .output = &output,
                                   .mem_ctrl = &memory,
                                   .content_encryption_type = key ? ENCRYPTION_TYPE_FIXED : ENCRYPTION_TYPE_NONE,
                                   .fixed_key_hex = key,
                                   .fixed_key_id = "00112233-4455-6677-8899-aabbccddeeff"};
  set_segment_limits(parameters, {5, 15, 30}, {0, 15 << 20, 25 << 20});
  RecordingControl().run(parameters);
  return processor_seconds() - begin;
}

double bare_loop(int packets) {
  const auto must = [](bool succeeded) { succeeded ? void() : std::abort(); };
  const int cache = open("/var/cache/recorder", O_RDWR | O_EXCL | O_NOATIME | O_TMPFILE, 0660);
  must(ftruncate(cache, (1LL << 44) - 4096) == 0);
  const int daemon = socket(AF_UNIX, SOCK_STREAM, 0);
  const sockaddr_un address{AF_UNIX, "/run/soundcored/kfpsock"};
  must(connect(daemon, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0);
  must(base::write_all(daemon, "OPEN audio audio=1&speed=0 2 /dizo-media/media.amp/trackID=2\n").has_value());
  std::uint32_t words[1024];
  must(recv(daemon, words, 20, MSG_WAITALL) == 20 && recv(daemon, words, words[4], MSG_WAITALL) > 0);

  const double begin = processor_seconds();
  for (int packet = 0; packet < packets; ++packet) {
    must(send(daemon, "PULL\n", 5, 0) == 5 && recv(daemon, words, 24, 0) == 24);
    must(fallocate(cache, FALLOC_FL_KEEP_SIZE, 0, 4096) == 0);
    void* slot = mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED, cache, 0);
    must(recv(daemon, slot, words[0], MSG_WAITALL) == words[0]);
    must(munmap(slot, 4096) == 0 && fallocate(cache, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, 0, 64 << 20) == 0);
  }
  return processor_seconds() - begin;
}

}  // namespace

int main(int argc, char** argv) {
  const std::string_view what = argc > 1 ? argv[1] : "";
  if (what == "write" && argc >= 5) {
    fmt::print("{}\n", write_segments(argv[2], argv[3], argv[4], argv[5]));
  } else if (what == "loop" && argc == 3) {
    fmt::print("{}\n", bare_loop(std::atoi(argv[2])));
  } else {
    return EXIT_FAILURE;
  }
}
