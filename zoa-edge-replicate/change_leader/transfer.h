// Streams a backup of the whole site into the new leader's restore. Blocking, on the thread of the change of leader.
#pragma once

#include <cstdint>
#include <functional>

#include "zoa-edge-replicate/device/member_client.h"

namespace zoa_edge_replicate::change_leader {

struct Progress {
  std::uint64_t total_bytes = 0;
  std::uint64_t progress_bytes = 0;
  std::uint64_t bytes_per_second = 0;
};

// `report` is called for every piece; false from it cancels the transfer.
bool transfer_site(device::MemberClient& new_leader, const std::function<bool(const Progress&)>& report);

}  // namespace zoa_edge_replicate::change_leader
