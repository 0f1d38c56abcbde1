#include <csignal>

#include "base/tests/support.h"
#include "castwarden/daemon/daemon.h"

namespace castwarden {
namespace {

TEST(Daemon, AFailedStartStaysOneWhenSystemdEndsIt) {
  const base::Outcome outcome = base::in_child([] {
    ::setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nowhere", true);
    const int status = run_daemon();
    std::raise(SIGTERM);
    ::_exit(status);
  });
  EXPECT_TRUE(WIFEXITED(outcome.status) && WEXITSTATUS(outcome.status) == 1) << outcome.status;
}

}  // namespace
}  // namespace castwarden
