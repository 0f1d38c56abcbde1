// Where the service keeps what it stores.
#pragma once

namespace zoa_edge_api {

inline constexpr const char* own_folder = "/etc/vereviz/zoa-edge-api";
inline constexpr const char* database_file = "/etc/vereviz/zoa-edge-api/db.sqlite";
inline constexpr const char* checkpoint_file = "/etc/vereviz/zoa-edge-api/transactions.sqlite";

}  // namespace zoa_edge_api
