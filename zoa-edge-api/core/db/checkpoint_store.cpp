#include "zoa-edge-api/core/db/checkpoint_store.h"

#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>

#include "audio_common/logging.h"
#include "base/file_descriptor.h"

namespace zoa_edge_api {

namespace {

// EXTRA: a checkpoint is there only when the removal of its journal has reached the disk too.
constexpr const char* set_up = R"(
  PRAGMA journal_mode = DELETE;
  PRAGMA synchronous = EXTRA;
  PRAGMA secure_delete = ON;
)";
constexpr const char* make_table = R"(
  CREATE TABLE IF NOT EXISTS transactions (
    id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, resource_name TEXT NOT NULL, blob BLOB NOT NULL);
)";

// An earlier program's table gives removed ids again: it is made anew, with its rows.
Result<> rebuild_earlier_table(sqlite::Connection& file) {
  const auto earlier =
      file.query("SELECT 1 FROM sqlite_schema WHERE name = 'transactions' AND sql NOT LIKE '%AUTOINCREMENT%'");
  if (!earlier) return passed_on(earlier);
  if (earlier->empty()) return {};
  const std::string rebuild = std::string("BEGIN IMMEDIATE; ALTER TABLE transactions RENAME TO earlier;") + make_table +
                              "INSERT OR IGNORE INTO transactions SELECT id, resource_name, blob FROM earlier;"
                              "DROP TABLE earlier; COMMIT";
  return file.execute(rebuild.c_str());
}

// SQLite gives the journal the file's mode.
bool make_private(const std::string& path) {
  const base::FileDescriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  return file && ::fchmod(file.get(), 0600) == 0;
}

}  // namespace

Result<CheckpointStore> CheckpointStore::open(const std::string& path) {
  if (!make_private(path)) return internal_error("{}", std::strerror(errno));
  auto connection = sqlite::Connection::open(path, sqlite::Connection::Mode::write);
  if (!connection) return passed_on(connection);
  Result<> ready = connection->execute(set_up);
  if (ready) ready = rebuild_earlier_table(*connection);
  if (ready) ready = connection->execute(make_table);
  if (!ready) return passed_on(ready);
  return CheckpointStore(std::move(*connection));
}

Task<Result<std::vector<sqlite::Row>>> CheckpointStore::query(const char* sql, std::vector<sqlite::Value> values) {
  const auto run = [&] { return connection_.query(sql, values); };
  co_return co_await audio_common::blocking(run);
}

Task<Result<std::int64_t>> CheckpointStore::save(std::string resource_name, std::string blob) {
  std::vector<sqlite::Value> values{std::move(resource_name), sqlite::Blob{std::move(blob)}};
  const auto rows =
      co_await query("INSERT INTO transactions (resource_name, blob) VALUES (?, ?) RETURNING id", std::move(values));
  if (!rows) co_return passed_on(rows);
  co_return rows->front().integer(0);
}

Task<Result<std::vector<TransactionRow>>> CheckpointStore::load() {
  std::vector<sqlite::Value> none;
  const auto rows = co_await query("SELECT id, resource_name, blob FROM transactions ORDER BY id", std::move(none));
  if (!rows) co_return passed_on(rows);
  std::vector<TransactionRow> steps;
  for (const sqlite::Row& row : *rows) {
    const auto id = row.integer(0);
    if (!id) co_return passed_on(id);
    auto name = row.text(1), blob = row.bytes(2);
    if (name && blob) {
      steps.push_back({*id, std::move(*name), std::move(*blob)});
      continue;
    }
    audio_common::log::error("zoa_dezu_api::db", "Dropping checkpoint {}. {}", *id,
                             (name ? blob : name).error().text());
    co_await remove(*id, *id);
  }
  co_return steps;
}

Task<Result<>> CheckpointStore::remove(std::int64_t first, std::int64_t last) {
  std::vector<sqlite::Value> values{first, last};
  const auto removed = co_await query("DELETE FROM transactions WHERE id BETWEEN ? AND ?", std::move(values));
  if (!removed) co_return passed_on(removed);
  co_return Result<>();
}

}  // namespace zoa_edge_api
