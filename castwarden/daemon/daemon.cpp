#include "castwarden/daemon/daemon.h"

#include <csignal>

#include "castwarden/daemon/devconf_handler.h"
#include "castwarden/daemon/stream_watcher.h"
#include "castwarden/daemon/system_bus.h"
#include "glib_support/handles.h"
#include "glib_support/log.h"

namespace castwarden {

using glib_support::log_info;

namespace {

class Daemon {
 public:
  explicit Daemon(Times times) : times_(times) {}
  // systemd sends SIGTERM as soon as the name has left the bus. That must not hide a failure, after which the daemon is
  // to be started again.
  ~Daemon() {
    log_info("Initiate teardown");
    terminate_ = {};  // which brings the default action back
    std::signal(SIGTERM, SIG_IGN);
  }

  int run() {
    if (!start()) return 1;
    log_info("Startup completed, run main loop");
    g_main_loop_run(loop_.get());
    return status_;
  }

 private:
  bool start() {
    bus_ = SystemBus::open([this] {
      glib_support::log_error("Lost the system bus");
      end(1);
    });
    if (!bus_) return false;
    mixdesk_.emplace(bus_->get());
    events_.emplace();
    controller_.emplace(*mixdesk_, *events_, [this] { follow_configuration(); });
    streams_.emplace(bus_->get(), *controller_, *mixdesk_, times_.sip);
    // Listening comes before the first look at the streams, so that none falls between.
    const bool listens = streams_->subscribe([this] {
      log_info("The audio routing service has restarted. Ending, to be started and tell it everything anew");
      end(1);
    });
    if (!listens) return false;
    if (!controller_->start()) return false;
    follow_configuration();
    return devconf_.emplace(*controller_).serve(bus_->get());
  }

  void follow_configuration() {
    streams_->follow_configuration();
    if (controller_->in_force())
      exit_timer_ = {};
    else if (!exit_timer_)  // an enabled one is started again then, and tries again
      exit_timer_ =
          glib_support::after(times_.end_when_disabled, [this] { end(controller_->configuration().enabled ? 1 : 0); });
  }

  void end(int status) {
    status_ = status;
    g_main_loop_quit(loop_.get());
  }

  Times times_;
  int status_ = 0;
  glib_support::MainLoop loop_{g_main_loop_new(nullptr, false)};
  glib_support::Source interrupt_ = glib_support::on_unix_signal(SIGINT, [this] { end(0); });
  glib_support::Source terminate_ = glib_support::on_unix_signal(SIGTERM, [this] { end(0); });
  // What was made ends in reverse; the bus last, since the others say their last words on it.
  std::unique_ptr<SystemBus> bus_;
  std::optional<MixDeskHandler> mixdesk_;
  std::optional<EventServer> events_;
  std::optional<Controller> controller_;
  std::optional<StreamWatcher> streams_;
  std::optional<DevConfHandler> devconf_;
  glib_support::Source exit_timer_;
};

}  // namespace

int run_daemon(Times times) {
  log_info("Starting up");
  const int status = Daemon(times).run();
  log_info("Teardown completed, Shutting down");
  return status;
}

}  // namespace castwarden
