#include <cstring>
#include <grp.h>
#include <pwd.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "audio_common/logging.h"
#include "audio_common/service.h"
#include "audio_common/sigterm.h"
#include "audio_common/tests/manual_clock.h"
#include "support.h"

namespace audio_common {
namespace {

using namespace std::chrono_literals;

base::FileDescriptor bound_socket(int type, const std::string& path) {
  base::FileDescriptor fd(::socket(AF_UNIX, type, 0));
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  std::memcpy(address.sun_path, path.data(), path.size());
  if (path[0] == '@') address.sun_path[0] = 0;
  const auto length = offsetof(sockaddr_un, sun_path) + path.size() + (path[0] != '@');
  EXPECT_EQ(::bind(fd.get(), reinterpret_cast<sockaddr*>(&address), length), 0);
  return fd;
}

std::string received(int fd) {
  std::string all;
  char buffer[100];
  for (ssize_t size; (size = ::recv(fd, buffer, sizeof buffer, MSG_DONTWAIT)) > 0;)
    all += std::string(buffer, size) + ";";
  return all;
}

TEST(Watchdog, KicksAtHalfTheTimeOutAndMakesUpForMissedKicks) {
  const TemporaryDirectory directory;
  for (const std::string& path : {directory / "notify", "@audio_common_" + std::to_string(::getpid())}) {
    const base::FileDescriptor systemd = bound_socket(SOCK_DGRAM, path);
    asio::io_context io;
    ManualClock clock(io.get_executor(), {});
    Tasks tasks(io.get_executor());
    ::setenv("NOTIFY_SOCKET", path.c_str(), 1);
    ::setenv("WATCHDOG_USEC", "20000000", 1);
    tasks.spawn(watchdog_kicker(take_notify_environment(), clock));
    EXPECT_FALSE(std::getenv("NOTIFY_SOCKET") || std::getenv("WATCHDOG_USEC"));
    io.poll();
    EXPECT_EQ(received(systemd.get()), "READY=1;WATCHDOG=1;");
    clock.advance(9s);
    io.poll();
    EXPECT_EQ(received(systemd.get()), "");
    clock.advance(1s);
    io.poll();
    EXPECT_EQ(received(systemd.get()), "WATCHDOG=1;");
    clock.advance(25s);
    {
      const base::NoFreeDescriptors clients_hold_all;
      io.poll();
    }
    EXPECT_EQ(received(systemd.get()), "WATCHDOG=1;WATCHDOG=1;");
    run(io, tasks.stop());
  }
}

TEST(Watchdog, SendsReadinessOnlyWhenNoWatchdogIsAsked) {
  const TemporaryDirectory directory;
  const base::FileDescriptor systemd = bound_socket(SOCK_DGRAM, directory / "notify");
  asio::io_context io;
  for (const auto& usec : {std::optional<std::string>(), std::optional<std::string>("0")})
    run(io, watchdog_kicker({directory / "notify", usec}));
  run(io, watchdog_kicker({}));
  EXPECT_EQ(received(systemd.get()), "READY=1;READY=1;");
}

TEST(SystemdListener, TakesTheListeningSocketOfItsPath) {
  const TemporaryDirectory directory;
  // The exit status is the descriptor, or 0.
  const auto taken = [&](const char* count, int pid_offset, const std::string& path, bool listening) {
    return WEXITSTATUS(in_child([&] {
                         const base::FileDescriptor other = bound_socket(SOCK_STREAM, directory / "other");
                         const base::FileDescriptor wanted = bound_socket(SOCK_STREAM, directory / "wanted");
                         if (listening) ::listen(wanted.get(), 1);
                         const int high = ::dup(wanted.get());
                         ::dup2(other.get(), 3);
                         ::dup2(high, 4);
                         ::setenv("LISTEN_PID", std::to_string(::getpid() + pid_offset).c_str(), 1);
                         ::setenv("LISTEN_FDS", count, 1);
                         const base::FileDescriptor fd = systemd_listener(path);
                         const bool closes = fd && ::fcntl(fd.get(), F_GETFD) == FD_CLOEXEC;
                         ::unlink((directory / "other").c_str());
                         ::unlink((directory / "wanted").c_str());
                         ::_exit(closes ? fd.get() : 0);
                       }).status);
  };
  EXPECT_EQ(taken("2", 0, directory / "wanted", true), 4);
  EXPECT_EQ(taken("2", 0, directory / "wanted", false), 0);
  EXPECT_EQ(taken("1", 0, directory / "wanted", true), 0);
  EXPECT_EQ(taken("0", 0, directory / "other", true), 0);
  EXPECT_EQ(taken("2x", 0, directory / "wanted", true), 0);
  EXPECT_EQ(taken("2", 1, directory / "wanted", true), 0);
}

TEST(Account, NamesTheFirstDifference) {
  const std::string user = ::getpwuid(::getuid())->pw_name, group = ::getgrgid(::getgid())->gr_name;
  EXPECT_TRUE(check_user_and_group(user, group));
  EXPECT_EQ(check_user_and_group("nobody-here", "x").error(), "User nobody-here not found");
  EXPECT_EQ(check_user_and_group(user, "nobody-here").error(), "Group nobody-here not found");
  const passwd* other = ::getpwnam("daemon");
  EXPECT_EQ(check_user_and_group("daemon", group).error(),
            fmt::format("uid is {}. Expected {}", ::getuid(), other->pw_uid));
  EXPECT_EQ(check_user_and_group(user, "daemon").error(),
            fmt::format("gid is {}. Expected {}", ::getgid(), ::getgrnam("daemon")->gr_gid));
}

TEST(SigtermSet, LeavesTheLastWorkUndisturbed) {
  asio::io_context loop(1);
  { const SigtermSet signals(loop, SIGTERM); }
  EXPECT_EQ(std::signal(SIGTERM, SIG_DFL), SIG_IGN);
}

}  // namespace
}  // namespace audio_common
