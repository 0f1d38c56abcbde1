#include "dovedez/runtime.h"

#include <cstdio>
#include <sysexits.h>
#include <unistd.h>

namespace dovedez {

std::chrono::milliseconds saturated_milliseconds(std::uint64_t count) {
  constexpr std::chrono::milliseconds century = std::chrono::years(100);
  return std::chrono::milliseconds(std::min<std::uint64_t>(count, century.count()));
}

void stop(std::string_view text) {
  const std::string line = fmt::format("{}\n", text);
  std::fwrite(line.data(), 1, line.size(), stderr);
  std::fflush(stderr);
  ::_exit(EX_SOFTWARE);
}

void stop(std::string_view text, std::string_view error) { stop(fmt::format("{}: {}", text, error)); }

Runtime::~Runtime() {
  // The later ones refer to the earlier ones.
  while (!objects_.empty()) objects_.pop_back();
}

void Runtime::spawn(Task<> task) {
  if (!ending_) tasks_.spawn(std::move(task));
}

Task<> Runtime::end_tasks() {
  ending_ = true;
  return tasks_.stop();
}

}  // namespace dovedez
