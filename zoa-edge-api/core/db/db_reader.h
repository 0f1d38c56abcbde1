// The committed rows of "db.sqlite", through a connection that only reads. Belongs to the loop's thread. With the
// write-ahead log a read waits for no writer, so it is a plain call, and rows and site file can be read in one step.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "zoa-edge-api/core/db/sqlite.h"
#include "zoa-edge-api/records/rows.h"

namespace zoa_edge_api {

class DbReader {
 public:
  explicit DbReader(sqlite::Connection connection) : connection_(std::move(connection)) {}

  // A row that is missing is a DatabaseEntryNotFound with the table's name; one that doesn't read an InternalError.
  Result<std::vector<PagingSourceRow>> paging_source_rows() const;  // oldest first
  Result<std::string> paging_source_blob(const Uuid& id) const;
  Result<CollectionRow> read_collection_blob(std::string_view name) const;
  Result<std::string> system_value(std::string_view id) const;
  Result<std::string> mqtt_blob(std::string_view id) const;

 private:
  Result<sqlite::Row> select(std::string_view table, std::string_view column, sqlite::Value id) const;
  Result<std::string> select_bytes(std::string_view table, std::string_view column, sqlite::Value id) const;

  mutable sqlite::Connection connection_;
};

}  // namespace zoa_edge_api
