#include "recorder/takebox_av/process_setup.h"

#include <csignal>
#include <cstring>
#include <grp.h>
#include <ivlog.h>
#include <malloc.h>
#include <pwd.h>
#include <unistd.h>

#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/takebox_av.h"

extern "C" {
#include <libavutil/log.h>
}

namespace recorder {
namespace {

constexpr const char* account = "streamer";

void log_for_ffmpeg(void* source, int level, const char* format, va_list values) {
  // It would say so for every segment, and does well without.
  if (!std::strstr(format, "codec frame size is not set")) av_log_default_callback(source, level, format, values);
}

Outcome failed(int error, const char* step, const char* detail) {
  log_error("Failed {}: {}", step, detail ? detail : g_strerror(error));
  return std::unexpected(ExitStatus{error});
}

}  // namespace

Outcome prepare_process() {
  av_log_set_callback(log_for_ffmpeg);
  iv_log_stdout();
  rodod_av_create(nullptr);
  // A threshold that follows the largest block would keep a segment's worth of heap for good.
  if (!mallopt(M_MMAP_THRESHOLD, 128 << 10)) log_info("Using dynamic malloc mmap threshold");
  if (std::signal(SIGPIPE, SIG_IGN) != SIG_ERR) return {};
  log_error("Could not set up signal handler");
  return std::unexpected(ExitStatus::Done);
}

Outcome switch_user() {
  if (seteuid(0) != 0) return {};
  const passwd* user = getpwnam(account);
  const group* group = getgrnam(account);
  if (!user || !group) {
    log_error("Couldn't get {} '{}'", user ? "gid for group" : "uid for user", account);
    return std::unexpected(ExitStatus::InvalidArgument);
  }
  const uid_t uid = user->pw_uid;
  const gid_t gid = group->gr_gid;
  if (setgid(gid) != 0) return failed(errno, "setting gid", nullptr);
  if (initgroups(account, gid) != 0) return failed(errno, "to run initgroups on", account);
  if (setuid(uid) != 0) return failed(errno, "setting uid", nullptr);
  return {};
}

}  // namespace recorder
