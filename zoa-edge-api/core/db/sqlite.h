// One connection to an SQLite file. Every call blocks; one thread at a time may use a connection. Every failure is an
// InternalError with SQLite's text.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/owned.h"
#include "zoa-edge-api/records/errors.h"
#include "zoa-edge-api/records/site_values.h"

struct sqlite3;

namespace zoa_edge_api::sqlite {

struct Blob {
  std::string bytes;
};
// NULL, INTEGER, REAL, TEXT, BLOB
using Value = std::variant<std::monostate, std::int64_t, double, std::string, Blob>;

Value stored(const Uuid& id);

// The columns of a result, in the query's order, and what each can be taken as. An error names the column.
class Row {
 public:
  void add(const char* name, Value value) { columns_.emplace_back(name, std::move(value)); }

  Result<std::int64_t> integer(std::size_t column) const;
  Result<std::string> text(std::size_t column) const;
  Result<std::string> bytes(std::size_t column) const;  // a TEXT too
  Result<Uuid> uuid(std::size_t column) const;
  bool is_null(std::size_t column) const { return columns_[column].second.index() == 0; }

 private:
  std::unexpected<CallServiceError> mismatch(std::size_t column, std::string_view wanted) const;

  std::vector<std::pair<std::string, Value>> columns_;
};

class Connection {
 public:
  enum class Mode : std::uint8_t { read, write, create };
  static Result<Connection> open(const std::string& path, Mode mode);

  // One statement; the values take the places of its question marks.
  Result<std::vector<Row>> query(const std::string& sql, const std::vector<Value>& values = {});
  Result<> execute(const char* statements);
  int changed_rows() const;  // by the last statement

 private:
  static void close(sqlite3* connection);
  std::unexpected<CallServiceError> last_error() const;

  base::Owned<sqlite3, close> connection_;
};

}  // namespace zoa_edge_api::sqlite
