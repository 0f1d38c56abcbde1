// Brings "db.json" to the current version after a firmware upgrade. Runs alone in the process.
#pragma once

#include <expected>
#include <string>

#include "audio_common/upgrade.h"

namespace trackvault::storage::subsystems::database {

// The error is what standard error shows behind "Error: ".
std::expected<void, std::string> upgrade_database(const std::string& path = "/etc/vereviz/trackvault/db.json");

}  // namespace trackvault::storage::subsystems::database
