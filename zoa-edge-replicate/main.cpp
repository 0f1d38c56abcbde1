// The site replication service: serves its HTTP API on the socket that systemd passes, or, with "--revert" at boot,
// takes back what a power cut left half done.
#include <csignal>
#include <ivlog.h>
#include <sockfetch.h>
#include <string_view>
#include <systemd/sd-daemon.h>
#include <unistd.h>

#include "glib_support/log.h"
#include "zoa-edge-replicate/device/boot_revert.h"
#include "zoa-edge-replicate/files/config_transaction.h"
#include "zoa-edge-replicate/files/original_files.h"
#include "zoa-edge-replicate/server/http_server.h"

namespace {

using namespace glib_support;
using namespace zoa_edge_replicate;

constexpr const char* socket_path = "/run/zoa-edge-replicate/httpproxy";
constexpr std::chrono::seconds watchdog_period{10};

void serve(device::PlatformMqtt& center) {
  ErrorOut error;
  const Object<GSocket> socket(find_uds_socket_from_systemd(socket_path, 1, error));
  if (error.failed()) log_fatal("Could not take {} from systemd: {}", socket_path, error.message());
  if (!socket) log_fatal("No socket for {} recevied from systemd. Aborting...", socket_path);

  // What a crash has left, as at boot; but an open transaction may be on trial.
  files::remove_original_files("of an import that broke off");
  if (files::config_transaction_file_exists()) {
    log_warning("A transaction is still open. Unless a client ends it, the next boot reverts it.");
  } else {
    files::config_transaction_remove_leftovers();
  }

  const MainLoop loop(g_main_loop_new(nullptr, false));
  const auto quit = [&loop] {
    log_info("Asked to quit gracefully...");
    g_main_loop_quit(loop.get());
  };
  const Source sources[] = {every(watchdog_period, [] { sd_notify(0, "WATCHDOG=1"); }), on_unix_signal(SIGINT, quit),
                            on_unix_signal(SIGTERM, quit)};
  server::HttpServer server(center);
  server.listen(socket.get());
  g_main_loop_run(loop.get());
  log_info("Main loop stopped.");
}

}  // namespace

int main(int argc, char** argv) {
  iv_log_stdout();
  log_info("Starting zoa-edge-replicate");
  if (::getuid() == 0 || ::geteuid() == 0) {
    log_error("zoa-edge-replicate must not be run as root.");
    return 255;
  }
  if (argc == 2 && std::string_view(argv[1]) == "--revert") {
    device::revert_at_boot();
    return 0;
  }
  {
    device::PlatformMqtt center;
    serve(center);
    log_info("Deinit platform MQTT and libmosquitto...");
  }
  log_info("Shutting down");
  return 0;
}
