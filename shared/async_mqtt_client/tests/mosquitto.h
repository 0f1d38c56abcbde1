// A real broker for tests, on a UNIX socket in a directory of its own; gone with the object.
#pragma once

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <signal.h>
#include <string>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace async_mqtt_client {

class Mosquitto {
 public:
  // Further lines of its configuration; what "persistence true" stores, it has again after stop() and start().
  explicit Mosquitto(std::string_view settings = "") {
    std::string name = "/tmp/mosquitto-XXXXXX";
    directory_ = ::mkdtemp(name.data());
    std::ofstream(config()) << "listener 0 " << socket() << "\nallow_anonymous true\nuser root\nlog_dest file "
                            << directory_.string() << "/log\nmax_queued_messages 0\npersistence_location "
                            << directory_.string() << "/\n"
                            << settings;
    start();
  }
  Mosquitto(const Mosquitto&) = delete;
  ~Mosquitto() {
    stop(SIGKILL);
    std::error_code ignored;
    std::filesystem::remove_all(directory_, ignored);
  }

  const std::filesystem::path& directory() const { return directory_; }
  std::string socket() const { return directory_ / "broker.sock"; }

  void start() {
    const std::string file = config();
    process_ = ::fork();
    if (process_ == 0) {
      ::prctl(PR_SET_PDEATHSIG, SIGKILL);  // a test that crashes leaves no broker behind
      ::execl("/usr/sbin/mosquitto", "mosquitto", "-c", file.c_str(), nullptr);
      ::_exit(127);
    }
    for (int tries = 0; tries < 12000 && !answers(); ++tries) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  // SIGTERM lets it store what it keeps.
  void stop(int signal = SIGTERM) {
    if (process_ <= 0) return;
    ::kill(process_, signal);
    ::waitpid(process_, nullptr, 0);
    process_ = 0;
  }

 private:
  std::string config() const { return directory_ / "mosquitto.conf"; }
  bool answers() const {
    sockaddr_un address{.sun_family = AF_UNIX};
    socket().copy(address.sun_path, sizeof address.sun_path - 1);
    const int probe = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const bool connected = ::connect(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    ::close(probe);
    return connected;
  }

  std::filesystem::path directory_;
  pid_t process_ = 0;
};

}  // namespace async_mqtt_client
