#include "audio_common/child_process.h"

#include <boost/asio/redirect_error.hpp>
#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/file_descriptor.h"

namespace audio_common {

namespace {

constexpr std::size_t most_unread = 64 << 10;  // a longer line or output is dropped

std::unexpected<std::error_code> failure(int error) {
  return std::unexpected(std::error_code(error, std::generic_category()));
}

// Gives an errno value.
int spawn(std::vector<std::string>& words, int output, pid_t& pid) {
  std::vector<char*> pointers;
  for (std::string& word : words) pointers.push_back(word.data());
  pointers.push_back(nullptr);

  posix_spawn_file_actions_t files;
  ::posix_spawn_file_actions_init(&files);
  ::posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
  ::posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
  posix_spawnattr_t attributes;
  ::posix_spawnattr_init(&attributes);
  // The services ignore SIGPIPE; the program must end when nobody reads it any more.
  sigset_t defaults;
  ::sigemptyset(&defaults);
  ::sigaddset(&defaults, SIGPIPE);
  ::posix_spawnattr_setsigdefault(&attributes, &defaults);
  ::posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF);
  const int error = ::posix_spawnp(&pid, pointers[0], &files, &attributes, pointers.data(), environ);
  ::posix_spawnattr_destroy(&attributes);
  ::posix_spawn_file_actions_destroy(&files);
  return error;
}

// Gives an errno value.
int reap(pid_t pid) {
  while (::waitpid(pid, nullptr, 0) < 0)
    if (errno != EINTR) return errno;
  return 0;
}

}  // namespace

std::expected<std::unique_ptr<ChildProcess>, std::error_code> ChildProcess::start(const asio::any_io_executor& executor,
                                                                                  std::vector<std::string> words) {
  int ends[2];
  if (::pipe2(ends, O_CLOEXEC) != 0) return failure(errno);
  base::FileDescriptor reading(ends[0]), writing(ends[1]);
  pid_t pid;
  if (const int error = spawn(words, writing.get(), pid)) return failure(error);
  return std::unique_ptr<ChildProcess>(new ChildProcess(pid, {executor, reading.release()}));
}

ChildProcess::~ChildProcess() {
  if (pid_ == 0) return;
  ::kill(pid_, SIGKILL);
  asio::post(blocking_pool(), [pid = pid_] { reap(pid); });
}

Task<bool> ChildProcess::read_more() {
  if (unread_.size() > most_unread) unread_.clear();
  std::string buffer(8192, '\0');
  boost::system::error_code error;
  const std::size_t size =
      co_await output_.async_read_some(asio::buffer(buffer), asio::redirect_error(asio::use_awaitable, error));
  if (error == asio::error::operation_aborted) throw boost::system::system_error(error);
  unread_.append(buffer, 0, size);
  co_return !error;
}

Task<std::optional<std::string>> ChildProcess::next_line() {
  std::size_t end;
  while ((end = unread_.find('\n')) == unread_.npos) {
    const bool open = co_await read_more();
    if (!open) co_return std::nullopt;
  }
  std::string line = unread_.substr(0, end);
  unread_.erase(0, end + 1);
  if (line.ends_with('\r')) line.pop_back();
  co_return line;
}

Task<std::expected<std::string, std::error_code>> ChildProcess::output() {
  for (bool open = true; open;) open = co_await read_more();
  const auto wait = [this] { return reap(std::exchange(pid_, 0)); };
  const int error = co_await blocking(wait);
  if (error) co_return failure(error);
  co_return std::move(unread_);
}

}  // namespace audio_common
