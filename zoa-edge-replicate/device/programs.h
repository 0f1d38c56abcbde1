// The other programs that work on the site's files while the services are stopped. Blocking; any thread.
#pragma once

#include <expected>
#include <string>

#include "zoa-edge-replicate/model/error_reason.h"

namespace zoa_edge_replicate::device {

// Brings restored files to the form of the installed programs. The text tells of the first step that failed.
std::expected<void, std::string> run_upgrade_chain();

// Makes the site settings those of a follower of that device.
model::Outcome demote_to_follower(const std::string& leader_address);

}  // namespace zoa_edge_replicate::device
