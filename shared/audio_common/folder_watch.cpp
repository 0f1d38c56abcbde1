#include "audio_common/folder_watch.h"

#include <boost/asio/redirect_error.hpp>
#include <cstring>

#include "base/file_descriptor.h"

namespace audio_common {

namespace {

using Seen = FolderWatch::Seen;

std::optional<Seen> look_through(std::string_view events, std::string_view name,
                                 const FolderWatch::Listener& other_file) {
  std::optional<Seen> seen;
  while (events.size() >= sizeof(inotify_event)) {
    inotify_event event;
    std::memcpy(&event, events.data(), sizeof event);
    const std::string_view event_name = events.substr(sizeof event, event.len);
    events.remove_prefix(std::min(events.size(), sizeof event + event.len));
    if (event.mask & (IN_IGNORED | IN_UNMOUNT | IN_MOVE_SELF)) return Seen::watch_ended;
    if (event.mask & IN_Q_OVERFLOW) seen = seen.value_or(Seen::perhaps_event);
    const std::string_view file = event_name.substr(0, event_name.find('\0'));
    if (file == name)
      seen = Seen::event;
    else if (other_file && !file.empty())
      other_file(file);
  }
  return seen;
}

}  // namespace

FolderWatch::FolderWatch(const asio::any_io_executor& executor, const std::string& folder, std::uint32_t events)
    : events_(executor) {
  base::FileDescriptor watch(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
  if (watch && ::inotify_add_watch(watch.get(), folder.c_str(), events | IN_ONLYDIR) >= 0)
    events_.assign(watch.release());
  else
    failure_ = {bool(watch), std::error_code(errno, std::generic_category())};
}

Task<Seen> FolderWatch::next(std::string_view name, Listener other_file) {
  std::string buffer(4096, '\0');
  for (;;) {
    boost::system::error_code error;
    const std::size_t size =
        co_await events_.async_read_some(asio::buffer(buffer), asio::redirect_error(asio::use_awaitable, error));
    if (error == asio::error::operation_aborted) throw boost::system::system_error(error);
    if (error) co_return Seen::watch_ended;
    if (const auto seen = look_through(std::string_view(buffer).substr(0, size), name, other_file)) co_return *seen;
  }
}

}  // namespace audio_common
