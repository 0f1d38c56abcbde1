// The retained message on the local broker from which followers learn who leads the site. Blocking; any thread.
#pragma once

#include "zoa-edge-replicate/model/error_reason.h"

namespace zoa_edge_replicate::device {

enum class LeaderInfo {
  Publish,  // the leader that this device's site settings name
  Clear,
};

// Returns when the broker has acknowledged it.
model::Outcome notify_followers(LeaderInfo what);

}  // namespace zoa_edge_replicate::device
