// What the tests of this folder share.
#pragma once

#include <boost/asio/io_context.hpp>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

#include "audio_common/task.h"

namespace audio_common {

// As in the store, the pool's threads end before the libraries that they used: those keep notes for each thread.
struct JoinsPool : testing::Environment {
  void TearDown() override { blocking_pool().join(); }
};
inline testing::Environment* const joins_pool = testing::AddGlobalTestEnvironment(new JoinsPool);

class TemporaryDirectory {
 public:
  TemporaryDirectory() {
    char path[] = "/tmp/audio_commonXXXXXX";
    path_ = ::mkdtemp(path);
  }
  ~TemporaryDirectory() { std::filesystem::remove_all(path_); }
  std::string operator/(const std::string& name) const { return path_ + "/" + name; }
  const std::string& path() const { return path_; }

 private:
  std::string path_;
};

inline void write_text(const std::string& path, const std::string& text) {
  std::ofstream(path, std::ios::binary | std::ios::trunc) << text;
}
inline std::string read_text(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

struct Outcome {
  std::string out, err;
  int status;  // as waitpid gives it
};
// Runs the function in a process of its own: for what ends a process, prints, or needs its own environment.
inline Outcome in_child(const std::function<void()>& function) {
  const TemporaryDirectory files;
  std::fflush(nullptr);
  const pid_t pid = ::fork();
  if (pid == 0) {
    (void)!std::freopen((files / "out").c_str(), "w", stdout);
    (void)!std::freopen((files / "err").c_str(), "w", stderr);
    function();
    std::fflush(nullptr);
    ::_exit(0);
  }
  Outcome outcome;
  ::waitpid(pid, &outcome.status, 0);
  outcome.out = read_text(files / "out");
  outcome.err = read_text(files / "err");
  return outcome;
}

// Runs the task until it ends, for ten seconds at most.
inline void run(asio::io_context& io, Task<> task) {
  bool ended = false;
  asio::co_spawn(io, std::move(task), [&](const std::exception_ptr& exception) {
    ended = true;
    if (exception) std::rethrow_exception(exception);
  });
  io.restart();
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
  while (!ended && std::chrono::steady_clock::now() < end) io.run_one_until(end);
  ASSERT_TRUE(ended) << "the task hangs";
}

}  // namespace audio_common
