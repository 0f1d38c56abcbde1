#include "zoa-edge-api/core/db/sqlite.h"

#include <sqlite3.h>

namespace zoa_edge_api::sqlite {

namespace {

constexpr int busy_limit_ms = 5000;

struct Bind {
  sqlite3_stmt* statement;
  int place;

  int operator()(std::monostate) const { return sqlite3_bind_null(statement, place); }
  int operator()(std::int64_t number) const { return sqlite3_bind_int64(statement, place, number); }
  int operator()(double number) const { return sqlite3_bind_double(statement, place, number); }
  int operator()(const std::string& text) const {
    return sqlite3_bind_text64(statement, place, text.data(), text.size(), SQLITE_STATIC, SQLITE_UTF8);
  }
  int operator()(const Blob& blob) const {
    return sqlite3_bind_blob64(statement, place, blob.bytes.data(), blob.bytes.size(), SQLITE_STATIC);
  }
};

Value column_value(sqlite3_stmt* statement, int column) {
  const int type = sqlite3_column_type(statement, column);
  if (type == SQLITE_NULL) return {};
  if (type == SQLITE_INTEGER) return std::int64_t{sqlite3_column_int64(statement, column)};
  if (type == SQLITE_FLOAT) return sqlite3_column_double(statement, column);
  const auto* const begin = static_cast<const char*>(sqlite3_column_blob(statement, column));
  std::string bytes(begin, begin + sqlite3_column_bytes(statement, column));
  if (type == SQLITE_TEXT) return bytes;
  return Blob{std::move(bytes)};
}

}  // namespace

Value stored(const Uuid& id) { return Blob{{id.bytes.begin(), id.bytes.end()}}; }

std::unexpected<CallServiceError> Row::mismatch(std::size_t column, std::string_view wanted) const {
  static constexpr std::string_view types[] = {"NULL", "INTEGER", "REAL", "TEXT", "BLOB"};
  const auto& [name, value] = columns_[column];
  return internal_error("Column \"{}\" holds {} in place of {}.", name, types[value.index()], wanted);
}

Result<std::int64_t> Row::integer(std::size_t column) const {
  if (const auto* number = std::get_if<std::int64_t>(&columns_[column].second)) return *number;
  return mismatch(column, "INTEGER");
}

Result<std::string> Row::text(std::size_t column) const {
  if (const auto* text = std::get_if<std::string>(&columns_[column].second)) return *text;
  return mismatch(column, "TEXT");
}

Result<std::string> Row::bytes(std::size_t column) const {
  if (const auto* blob = std::get_if<Blob>(&columns_[column].second)) return blob->bytes;
  if (const auto* text = std::get_if<std::string>(&columns_[column].second)) return *text;
  return mismatch(column, "BLOB");
}

Result<Uuid> Row::uuid(std::size_t column) const {
  const auto raw = bytes(column);
  if (!raw) return passed_on(raw);
  Uuid id;
  if (raw->size() != id.bytes.size()) return mismatch(column, "the 16 bytes of a UUID");
  std::ranges::copy(*raw, id.bytes.begin());
  return id;
}

void Connection::close(sqlite3* connection) { sqlite3_close(connection); }

std::unexpected<CallServiceError> Connection::last_error() const {
  return internal_error("{}", sqlite3_errmsg(connection_.get()));
}

Result<Connection> Connection::open(const std::string& path, Mode mode) {
  static constexpr int flags[] = {SQLITE_OPEN_READONLY, SQLITE_OPEN_READWRITE,
                                  SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE};
  sqlite3* handle = nullptr;
  const int code = sqlite3_open_v2(path.c_str(), &handle, flags[std::to_underlying(mode)], nullptr);
  Connection opened;
  opened.connection_.reset(handle);
  if (code != SQLITE_OK) return opened.last_error();
  sqlite3_busy_timeout(handle, busy_limit_ms);
  return opened;
}

Result<std::vector<Row>> Connection::query(const std::string& sql, const std::vector<Value>& values) {
  sqlite3_stmt* statement = nullptr;
  if (sqlite3_prepare_v2(connection_.get(), sql.c_str(), -1, &statement, nullptr) != SQLITE_OK) return last_error();
  const base::Owned<sqlite3_stmt, sqlite3_finalize> owner(statement);
  for (int place = 1; const Value& value : values)
    if (std::visit(Bind{statement, place++}, value) != SQLITE_OK) return last_error();

  std::vector<Row> rows;
  int code;
  while ((code = sqlite3_step(statement)) == SQLITE_ROW) {
    Row& row = rows.emplace_back();
    for (int column = 0; column < sqlite3_column_count(statement); ++column)
      row.add(sqlite3_column_name(statement, column), column_value(statement, column));
  }
  if (code != SQLITE_DONE) return last_error();
  return rows;
}

Result<> Connection::execute(const char* statements) {
  if (sqlite3_exec(connection_.get(), statements, nullptr, nullptr, nullptr) != SQLITE_OK) return last_error();
  return {};
}

int Connection::changed_rows() const { return sqlite3_changes(connection_.get()); }

}  // namespace zoa_edge_api::sqlite
