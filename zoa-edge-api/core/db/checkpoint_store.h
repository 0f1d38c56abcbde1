// "transactions.sqlite": the steps that undo a change which is under way, or was when the service ended. They hold SIP
// passwords, so the file is its owner's alone, has no write-ahead log, and what is deleted is overwritten.
// Owned by the service, on the loop's thread; only the holder of the turn calls it. The work happens on the pool.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "audio_common/task.h"
#include "zoa-edge-api/core/db/sqlite.h"
#include "zoa-edge-api/records/rows.h"

namespace zoa_edge_api {

using audio_common::Task;

class CheckpointStore {
 public:
  static Result<CheckpointStore> open(const std::string& path);  // makes it where it is missing; blocks

  // On the disk when it returns. Ids only grow, also across deletions and starts.
  Task<Result<std::int64_t>> save(std::string resource_name, std::string blob);
  // Oldest first. A row that doesn't read is logged and dropped.
  Task<Result<std::vector<TransactionRow>>> load();
  Task<Result<>> remove(std::int64_t first, std::int64_t last);

 private:
  explicit CheckpointStore(sqlite::Connection connection) : connection_(std::move(connection)) {}
  Task<Result<std::vector<sqlite::Row>>> query(const char* sql, std::vector<sqlite::Value> values);

  sqlite::Connection connection_;
};

}  // namespace zoa_edge_api
