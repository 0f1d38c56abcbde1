// Brings "db.sqlite" to the current version after a firmware upgrade or a restore. Needs no site and no socket, and
// runs alone in the process.
#pragma once

#include <expected>
#include <string>

namespace zoa_edge_api {

// Success also where there is no database or it is current. After an error nothing has changed.
std::expected<void, std::string> run_upgrade();

}  // namespace zoa_edge_api
