#include "audio_common/device_events.h"

#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/redirect_error.hpp>
#include <cstring>
#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "audio_common/logging.h"
#include "base/file_descriptor.h"

namespace audio_common {

namespace {

constexpr const char* program = "vazuzedod";
constexpr std::string_view event_begin = "---- Event ------------------------";
constexpr std::string_view event_end = "-----------------------------------";
constexpr std::string_view timestamp = "Timestamp:";
constexpr std::size_t longest_line = 64 << 10;
constexpr std::chrono::seconds longest_pause{64};

// "[DiskStatus = 'OK']"
void read_pair(std::string_view line, DeviceEvent& event) {
  constexpr std::string_view separator = " = '";
  if (line.size() < 3) return;
  line = line.substr(1, line.size() - 3);
  const auto place = line.find(separator);
  if (place == line.npos) return;
  const std::string_view value = line.substr(place + separator.size());
  event.insert_or_assign(std::string(line.substr(0, place)), std::string(value.substr(0, value.find(separator))));
}

// The other end of the pipe is the program's standard output. Gives an errno value.
int spawn(std::vector<std::string>& arguments, int output, pid_t& pid) {
  std::vector<char*> words{const_cast<char*>(program)};
  for (std::string& argument : arguments) words.push_back(argument.data());
  words.push_back(nullptr);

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
  const int error = ::posix_spawnp(&pid, program, &files, &attributes, words.data(), environ);
  ::posix_spawnattr_destroy(&attributes);
  ::posix_spawn_file_actions_destroy(&files);
  return error;
}

}  // namespace

std::optional<DeviceEvent> DeviceEventParser::line(std::string_view line) {
  if (line == event_begin) {
    open_.emplace();
  } else if (!open_) {
    return std::nullopt;
  } else if (line == event_end) {
    return std::exchange(open_, std::nullopt);
  } else if (line.starts_with('[')) {
    read_pair(line, *open_);
  } else if (line.starts_with(timestamp)) {
    const auto end = line.find_last_not_of(" \t") + 1;
    const auto begin = line.find_last_of(" \t:", end - 1) + 1;
    open_->insert_or_assign("Timestamp", std::string(line.substr(begin, end - begin)));
  }
  return std::nullopt;
}

struct DeviceEvents::Process {
  pid_t pid;
  asio::posix::stream_descriptor output;
  std::string buffer = std::string(8192, '\0');
  std::string unread;

  Process(pid_t pid, asio::posix::stream_descriptor output) : pid(pid), output(std::move(output)) {}
  ~Process() {
    ::kill(pid, SIGKILL);
    asio::post(blocking_pool(), [pid = pid] { ::waitpid(pid, nullptr, 0); });
  }

  std::optional<std::string> take_line() {
    const auto end = unread.find('\n');
    if (end == unread.npos) {
      if (unread.size() > longest_line) unread.clear();
      return std::nullopt;
    }
    std::string line = unread.substr(0, end);
    unread.erase(0, end + 1);
    if (line.ends_with('\r')) line.pop_back();
    return line;
  }
};

DeviceEvents::DeviceEvents(std::vector<std::string> arguments, std::string_view log_target, Clock& clock)
    : arguments_(std::move(arguments)), log_target_(log_target), clock_(clock) {}
DeviceEvents::~DeviceEvents() = default;

int DeviceEvents::start(const asio::any_io_executor& executor) {
  int ends[2];
  if (::pipe2(ends, O_CLOEXEC) != 0) return errno;
  base::FileDescriptor reading(ends[0]), writing(ends[1]);
  pid_t pid;
  if (const int error = spawn(arguments_, writing.get(), pid)) return error;
  process_ = std::make_unique<Process>(pid, asio::posix::stream_descriptor(executor, reading.release()));
  parser_ = {};
  return 0;
}

Task<DeviceEvent> DeviceEvents::next() {
  const auto executor = co_await asio::this_coro::executor;
  for (;;) {
    if (!process_) {
      if (const int error = start(executor)) {
        log::warn(log_target_, "could not spawn {}: {}. Next attempt in {} s.", program, std::strerror(error),
                  pause_.count());
        co_await pause();
        continue;
      }
    }
    while (const auto line = process_->take_line()) {
      auto event = parser_.line(*line);
      if (!event) continue;
      pause_ = std::chrono::seconds(1);
      co_return std::move(*event);
    }
    boost::system::error_code error;
    const std::size_t size = co_await process_->output.async_read_some(
        asio::buffer(process_->buffer), asio::redirect_error(asio::use_awaitable, error));
    if (error == asio::error::operation_aborted) throw boost::system::system_error(error);
    process_->unread.append(process_->buffer, 0, size);
    if (!error) continue;
    log::warn(log_target_, "{} has ended. Starting it again in {} s.", program, pause_.count());
    process_.reset();
    co_await pause();
  }
}

Task<> DeviceEvents::pause() {
  const auto duration = pause_;
  pause_ = std::min(2 * pause_, longest_pause);
  co_await clock_.sleep(duration);
}

}  // namespace audio_common
