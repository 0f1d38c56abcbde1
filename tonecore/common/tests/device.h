// The libraries' paths are fixed: a test that has one of these sees a temporary folder as the root of all files.
#pragma once

#include <da_conf.h>
#include <fcntl.h>
#include <sched.h>
#include <syslog.h>

#include "base/file_descriptor.h"
#include "base/tests/support.h"
#include "base/tests/user_namespace.h"
#include "jansson_support/jansson_support.h"

namespace tonecore {

inline const std::string user_files = "/etc/vereviz/tonecore/conf/hwid/HW";
inline const std::string product_files = "/usr/share/tonecore/conf/hwid/HW";
inline const std::string default_files = "/usr/share/tonecore/conf/defaults/defaults";

inline void put(const std::filesystem::path& path, const std::string& text) {
  std::filesystem::create_directories(path.parent_path());
  base::write_text(path, text);
}

inline std::string compact(const json_t* value) { return jansson_support::dump(value, JSON_COMPACT | JSON_ENCODE_ANY); }

// Empty for a file that isn't there.
inline std::string stored(const std::string& path) {
  const auto content = jansson_support::parse_file(path);
  return content ? compact(content->get()) : "";
}

inline std::string logged_by(const std::function<void()>& action) {
  openlog("test", LOG_PERROR, LOG_USER);
  testing::internal::CaptureStderr();
  action();
  closelog();
  openlog("test", 0, LOG_USER);
  return testing::internal::GetCapturedStderr();
}

class PrivateRoot {
 public:
  // `copies`: from the machine, to a place below the new root.
  explicit PrivateRoot(std::initializer_list<std::pair<std::string, std::string>> copies = {}) {
    for (const char* folder : {"etc/vereviz", "lib", "run", "tmp", "usr/share"}) {
      std::filesystem::create_directories(root_ / folder);
    }
    for (const auto& [from, to] : copies) {
      std::filesystem::copy(from, root_ / to, std::filesystem::copy_options::recursive);
    }
    if (geteuid() != 0 && !base::enter_user_namespace(0)) std::abort();
    if (chroot(root_.path().c_str()) || chdir("/")) std::abort();
    put("/etc/romtag/HWID", "HW\n");
  }
  ~PrivateRoot() {
    conf_free();
    if (fchdir(machine_.get()) || chroot(".")) std::abort();
  }

 private:
  const base::TemporaryDirectory root_;
  const base::FileDescriptor machine_{open("/proc/self/root", O_PATH | O_CLOEXEC)};  // an emulator has its own "/"
};

}  // namespace tonecore
