// What all tests may use: a folder that goes with its test, and a process of its own.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace base {

class TemporaryDirectory {
 public:
  TemporaryDirectory() {
    char path[] = "/tmp/testXXXXXX";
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

// As long as it lives the process can open nothing more.
class NoFreeDescriptors {
 public:
  NoFreeDescriptors() {
    ::getrlimit(RLIMIT_NOFILE, &before_);
    const rlimit none{3, before_.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &none);
  }
  NoFreeDescriptors(const NoFreeDescriptors&) = delete;
  ~NoFreeDescriptors() { ::setrlimit(RLIMIT_NOFILE, &before_); }

 private:
  rlimit before_{};
};

}  // namespace base
