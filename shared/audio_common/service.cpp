#include "audio_common/service.h"

#include <cerrno>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "audio_common/datagram.h"
#include "audio_common/logging.h"
#include "base/text.h"

namespace audio_common {

namespace {

constexpr std::string_view log_target = "audio_common::sd_notify";

std::optional<std::uint32_t> number_in_environment(const char* name) {
  const char* const text = std::getenv(name);
  return text ? base::whole_number<std::uint32_t>(text) : std::nullopt;
}

void notify(const DatagramSender& systemd, std::string_view text) {
  if (const auto sent = systemd.send(text); !sent) fatal("Could not notify systemd: " + sent.error().message());
}

std::optional<std::string> take_variable(const char* name) {
  const char* value = std::getenv(name);
  if (!value) return std::nullopt;
  std::string text = value;
  ::unsetenv(name);
  return text;
}

bool is_bound_to(int fd, std::string_view path) {
  sockaddr_un address{};
  socklen_t length = sizeof address;
  if (::getsockname(fd, reinterpret_cast<sockaddr*>(&address), &length) != 0) return false;
  if (address.sun_family != AF_UNIX || length <= offsetof(sockaddr_un, sun_path)) return false;
  const std::string_view bytes(address.sun_path, length - offsetof(sockaddr_un, sun_path));
  return bytes[0] != 0 && bytes.substr(0, bytes.find('\0')) == path;
}

// The id that the system's databases hold under a name; the error tells a missing entry from a failed look-up.
template <class Entry, class Id>
std::expected<Id, std::string> look_up(int (*find)(const char*, Entry*, char*, std::size_t, Entry**), Id Entry::*id,
                                       const std::string& name, std::string_view kind) {
  std::string texts(1024, '\0');
  for (;;) {
    Entry entry;
    Entry* found = nullptr;
    const int error = find(name.c_str(), &entry, texts.data(), texts.size(), &found);
    if (found) return entry.*id;
    if (error == 0) return std::unexpected(fmt::format("{} {} not found", kind, name));
    if (error != ERANGE) return std::unexpected(std::string(std::strerror(error)));
    texts.resize(2 * texts.size());
  }
}

}  // namespace

NotifyEnvironment take_notify_environment() {
  auto socket = take_variable("NOTIFY_SOCKET");
  return {std::move(socket), take_variable("WATCHDOG_USEC")};
}

Task<> watchdog_kicker(NotifyEnvironment environment, Clock& clock) {
  if (!environment.socket) {
    log::info(log_target, "Systemd not in use. watchdog_kicker has completed.");
    co_return;
  }
  std::chrono::microseconds timeout{0};
  if (environment.watchdog_usec) {
    const auto number = base::whole_number<std::uint64_t>(*environment.watchdog_usec);
    if (!number) fatal(fmt::format("WATCHDOG_USEC is no number: {}", *environment.watchdog_usec));
    // Whatever is longer than a century is a watchdog that never bites.
    timeout = std::chrono::microseconds(std::min<std::uint64_t>(*number, 100ull * 365 * 86400 * 1'000'000));
  }
  const DatagramSender systemd(*environment.socket);
  notify(systemd, "READY=1");
  if (timeout.count() == 0) {
    log::info(log_target, "Watchdog not enabled, watchdog_kicker is done.");
    co_return;
  }
  // Missed kicks are made up for one after the other.
  for (auto next = clock.steady();; next += std::chrono::nanoseconds(timeout) / 2) {
    co_await clock.sleep_until(next);
    notify(systemd, "WATCHDOG=1");
  }
}

base::FileDescriptor systemd_listener(std::string_view path) {
  constexpr int first_passed = 3;
  if (number_in_environment("LISTEN_PID") != std::uint32_t(::getpid())) return {};
  const auto count = number_in_environment("LISTEN_FDS");
  if (!count || *count > std::uint32_t(INT32_MAX - first_passed)) return {};

  for (int fd = first_passed; fd < first_passed + int(*count); ++fd) {
    if (!is_bound_to(fd, path)) continue;
    int listening = 0;
    socklen_t size = sizeof listening;
    if (::getsockopt(fd, SOL_SOCKET, SO_ACCEPTCONN, &listening, &size) != 0 || !listening) return {};
    const int flags = ::fcntl(fd, F_GETFD);
    if (flags < 0 || ::fcntl(fd, F_SETFD, flags | FD_CLOEXEC) != 0) return {};
    return base::FileDescriptor(fd);
  }
  return {};
}

std::expected<void, std::string> check_user_and_group(const std::string& user, const std::string& group) {
  const auto user_id = look_up(::getpwnam_r, &passwd::pw_uid, user, "User");
  if (!user_id) return std::unexpected(user_id.error());
  const auto group_id = look_up(::getgrnam_r, &::group::gr_gid, group, "Group");
  if (!group_id) return std::unexpected(group_id.error());
  if (::getuid() != *user_id) return std::unexpected(fmt::format("uid is {}. Expected {}", ::getuid(), *user_id));
  if (::getgid() != *group_id) return std::unexpected(fmt::format("gid is {}. Expected {}", ::getgid(), *group_id));
  return {};
}

}  // namespace audio_common
