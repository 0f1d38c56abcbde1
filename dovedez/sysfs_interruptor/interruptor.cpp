#include "dovedez/sysfs_interruptor/interruptor.h"

#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/redirect_error.hpp>
#include <cstring>
#include <fcntl.h>
#include <sys/epoll.h>

#include "audio_common/options.h"
#include "base/file_descriptor.h"

namespace dovedez::sysfs_interruptor {

namespace {

namespace fs = std::filesystem;

constexpr const char* gpio_directory = "/sys/class/gpio";
constexpr std::string_view label = "dize_zezod_ido";

bool leads_to_line(const fs::directory_entry& entry) {
  std::error_code error;
  fs::path target;
  if (entry.is_symlink(error)) target = fs::read_symlink(entry, error);
  if (error) stop("Could not read " + entry.path().string(), error.message());
  return (target.has_filename() ? target : target.parent_path()).filename() == label;
}

// A sysfs file that is never read is always ready, and Asio would say so at every wait. An epoll of its own, with
// the file in it edge-triggered, becomes ready once for each change. The file has to stay open for that.
Task<> watch(base::FileDescriptor, asio::posix::stream_descriptor epoll, client::ClientHandle client) {
  for (bool first = true;;) {
    epoll_event event;
    // The first report only says that the file was opened.
    if (::epoll_wait(epoll.native_handle(), &event, 1, 0) > 0 && !std::exchange(first, false)) client.poll_notify();
    boost::system::error_code error;
    co_await epoll.async_wait(epoll.wait_read, asio::redirect_error(asio::use_awaitable, error));
    if (error == asio::error::operation_aborted) co_return;
    if (error) client.poll_notify();
  }
}

}  // namespace

std::optional<std::uint64_t> find_gpio(const fs::path& directory) {
  std::error_code error;
  fs::directory_iterator entry(directory, error);
  if (error) stop("Could not list " + directory.string(), error.message());
  for (; !error && entry != fs::directory_iterator(); entry.increment(error)) {
    const std::string name = entry->path().filename();
    if (!name.starts_with("gpio")) continue;
    const auto number = audio_common::parse_number(std::string_view(name).substr(4), UINT64_MAX);
    if (number && leads_to_line(*entry)) return *number;
  }
  return std::nullopt;
}

Task<> start_watcher(Runtime& runtime, client::ClientHandle client) {
  const auto find = [] { return find_gpio(gpio_directory); };
  const auto number = co_await audio_common::blocking(find);
  if (!number) stop("Cannot find a gpio pin number for the interrupt input pin");

  base::FileDescriptor epoll(::epoll_create1(EPOLL_CLOEXEC));
  const std::string path = fmt::format("{}/gpio{}/value", gpio_directory, *number);
  base::FileDescriptor value(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  epoll_event changes{.events = EPOLLIN | EPOLLPRI | EPOLLET};
  if (!value || ::epoll_ctl(epoll.get(), EPOLL_CTL_ADD, value.get(), &changes) != 0)
    stop("Cannot get async value stream from the pin", std::strerror(errno));
  runtime.spawn(watch(std::move(value), {runtime.executor(), epoll.release()}, client));
}

}  // namespace dovedez::sysfs_interruptor
