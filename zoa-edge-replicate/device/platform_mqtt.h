// The process's one link to the site-wide broker, and libmosquitto's set-up. It lives as long as the service serves.
#pragma once

#include <postwire.h>
#include <string>

#include "base/owned.h"

namespace zoa_edge_replicate::device {

class PlatformMqtt {
 public:
  PlatformMqtt();  // a failure ends the process
  ~PlatformMqtt();

  // Tells the center, once; a failure is only logged. Blocks; any thread.
  void try_notify_committed_blocking(const std::string& site_id, const std::string& new_leader_address);

 private:
  base::Owned<PostWire, PostWire_delete> link_;
};

}  // namespace zoa_edge_replicate::device
