#include <chrono>
#include <cstdio>
#include <fcntl.h>
#include <list>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>

#include "base/file_descriptor.h"
#include "platform/analytics_host/sources.h"

namespace platform::analytics_host {

namespace {

constexpr unsigned buffers_per_second = 50;

// The file as mono floats of one rate, from a sox of its own.
class Decoder {
 public:
  Decoder(const std::string& path, unsigned rate) : rate(rate), samples_(rate / buffers_per_second) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return;
    output_.reset(fdopen(ends[0], "r"));
    const base::FileDescriptor input(ends[1]);
    posix_spawn_file_actions_t storage;
    posix_spawn_file_actions_init(&storage);
    const base::Owned<posix_spawn_file_actions_t, posix_spawn_file_actions_destroy> actions(&storage);
    posix_spawn_file_actions_adddup2(actions.get(), input.get(), STDOUT_FILENO);
    const std::string file = path.starts_with('/') ? path : "./" + path, rate_text = std::to_string(rate);
    const char* words[] = {"sox", "-V1", file.c_str(), "-t", "f32", "-c", "1", "-r", rate_text.c_str(), "-", nullptr};
    if (posix_spawnp(&process_, "sox", actions.get(), nullptr, const_cast<char**>(words), environ) != 0) process_ = 0;
  }

  // Empty at the end.
  std::span<const float> read() {
    return {samples_.data(), output_ ? std::fread(samples_.data(), sizeof(float), samples_.size(), output_.get()) : 0};
  }

  bool ends_well() {
    int status = 1;
    return process_ && waitpid(process_, &status, 0) == process_ && status == 0;
  }

  const unsigned rate;

 private:
  std::vector<float> samples_;
  base::Owned<std::FILE, std::fclose> output_;
  pid_t process_ = 0;
};

}  // namespace

int listen_to_file(Rack& rack, const std::string& path, bool paced) {
  std::list<Decoder> decoders;
  for (const unsigned rate : rack.rates()) decoders.emplace_back(path, rate);
  auto due = std::chrono::steady_clock::now();
  for (bool more = true; std::exchange(more, false);) {
    if (paced) std::this_thread::sleep_until(due += std::chrono::milliseconds(1000 / buffers_per_second));
    for (Decoder& decoder : decoders) {
      const auto samples = decoder.read();
      if (samples.empty()) continue;
      rack.feed(decoder.rate, samples);
      more = true;
    }
  }
  bool all_read = true;
  for (Decoder& decoder : decoders) all_read &= decoder.ends_well();
  if (!all_read) std::fprintf(stderr, "sox could not read %s.\n", path.c_str());
  return all_read ? 0 : 1;
}

}  // namespace platform::analytics_host
