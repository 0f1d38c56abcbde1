#include "zoa-edge-api/core/db/db_manager.h"

namespace zoa_edge_api {

namespace {

// The log is taken in early: every event writes a page, and the flash is small.
constexpr const char* set_up = R"(
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = FULL;
  PRAGMA wal_autocheckpoint = 100;
  BEGIN IMMEDIATE;
  CREATE TABLE IF NOT EXISTS pagingSources (id BLOB PRIMARY KEY NOT NULL, blob BLOB NOT NULL);
  CREATE TABLE IF NOT EXISTS zoa_dezu_collections (id TEXT PRIMARY KEY NOT NULL, blob BLOB);
  CREATE TABLE IF NOT EXISTS zoa_dezu_system (id TEXT PRIMARY KEY NOT NULL, value BLOB NOT NULL);
  CREATE TABLE IF NOT EXISTS mqtt (id TEXT PRIMARY KEY NOT NULL, blob BLOB NOT NULL);
)";

struct FirstRow {
  std::string_view table, column, id;
  std::string content;
};

Result<> make_what_is_missing(sqlite::Connection& writer) {
  if (const auto made = writer.execute(set_up); !made) return made;
  const FirstRow rows[] = {
      {"zoa_dezu_collections", "blob", "pagingSources",
       R"({"defaultSoundProfile":"speechClarity","defaultLatency":"low"})"},
      {"zoa_dezu_system", "value", version_row, json::compact(current_data_version)},
      {"mqtt", "blob", "common", json::compact(MqttCommonDbData{})},
  };
  for (const FirstRow& row : rows) {
    const auto sql =
        fmt::format("INSERT INTO {0} (id, {1}) SELECT ?1, ?2 WHERE NOT EXISTS (SELECT 1 FROM {0} WHERE id = ?1)",
                    row.table, row.column);
    const auto inserted = writer.query(sql, {std::string(row.id), sqlite::Blob{row.content}});
    if (!inserted) return passed_on(inserted);
  }
  return writer.execute("COMMIT");
}

}  // namespace

Result<std::unique_ptr<DbManager>> DbManager::open(audio_common::asio::any_io_executor executor,
                                                   const std::string& path) {
  auto writer = sqlite::Connection::open(path, sqlite::Connection::Mode::create);
  if (!writer) return passed_on(writer);
  if (const auto made = make_what_is_missing(*writer); !made) return passed_on(made);
  auto reader = sqlite::Connection::open(path, sqlite::Connection::Mode::read);
  if (!reader) return passed_on(reader);
  return std::unique_ptr<DbManager>(new DbManager(std::move(executor), std::move(*writer), std::move(*reader)));
}

Task<Result<>> DbManager::schedule(DbWriteList writes) {
  const auto turn = co_await writing_.lock();
  const auto apply = [&] { return writes.apply(writer_); };
  co_return co_await audio_common::blocking(apply);
}

}  // namespace zoa_edge_api
