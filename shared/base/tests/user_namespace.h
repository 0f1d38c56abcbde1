// For tests that need the device's fixed paths, whoever runs them.
#pragma once

#include <sched.h>

#include "base/tests/support.h"

namespace base {

// The process becomes `user` of the group 0, with every right in namespaces of its own; `more` names further kinds, as
// for unshare. Only before any thread exists.
inline bool enter_user_namespace(uid_t user, int more = 0) {
  const std::string own_user = std::to_string(::geteuid()), own_group = std::to_string(::getegid());
  if (::unshare(CLONE_NEWUSER | more) != 0) return false;
  write_text("/proc/self/setgroups", "deny");
  write_text("/proc/self/uid_map", std::to_string(user) + ' ' + own_user + " 1");
  write_text("/proc/self/gid_map", "0 " + own_group + " 1");
  return true;
}

}  // namespace base
