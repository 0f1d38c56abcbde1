// "db.sqlite" with its one writer. Owned by the service, on the loop's thread; the writing happens on the pool.
#pragma once

#include <memory>
#include <string>

#include "audio_common/task.h"
#include "zoa-edge-api/core/db/db_reader.h"
#include "zoa-edge-api/core/db/db_write_list.h"

namespace zoa_edge_api {

using audio_common::Task;

inline constexpr std::string_view version_row = "version";

class DbManager {
 public:
  // Makes the file, and the tables and rows that it lacks. Blocks.
  static Result<std::unique_ptr<DbManager>> open(audio_common::asio::any_io_executor executor, const std::string& path);

  const DbReader& reader() const { return reader_; }
  // Lists take turns. On success the rows are on the disk.
  Task<Result<>> schedule(DbWriteList writes);

 private:
  DbManager(audio_common::asio::any_io_executor executor, sqlite::Connection writer, sqlite::Connection reader)
      : writing_(std::move(executor)), writer_(std::move(writer)), reader_(std::move(reader)) {}

  audio_common::Mutex writing_;
  sqlite::Connection writer_;  // closed last: only then does it take the write-ahead log in and remove it
  DbReader reader_;
};

}  // namespace zoa_edge_api
