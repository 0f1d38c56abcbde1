#include "zoa-edge-api/core/db/db_write_list.h"

namespace zoa_edge_api {

using sqlite::Blob;
using sqlite::stored;

void DbWriteList::insert_paging_source(const Uuid& id, std::string blob) {
  writes_.push_back({"INSERT INTO pagingSources (id, blob) VALUES (?, ?)", {stored(id), Blob{std::move(blob)}}});
}

void DbWriteList::update_paging_source(const Uuid& id, std::string blob) {
  writes_.push_back({"UPDATE pagingSources SET blob = ? WHERE id = ?", {Blob{std::move(blob)}, stored(id)}, true});
}

void DbWriteList::delete_paging_source(const Uuid& id) {
  writes_.push_back({"DELETE FROM pagingSources WHERE id = ?", {stored(id)}});
}

void DbWriteList::update_collection(std::string_view name, std::string blob) {
  writes_.push_back(
      {"UPDATE zoa_dezu_collections SET blob = ? WHERE id = ?", {Blob{std::move(blob)}, std::string(name)}, true});
}

void DbWriteList::put_system_value(std::string_view id, std::string value) {
  delete_system_value(id);  // a file from elsewhere need not have declared its keys
  writes_.push_back(
      {"INSERT INTO zoa_dezu_system (id, value) VALUES (?, ?)", {std::string(id), Blob{std::move(value)}}});
}

void DbWriteList::delete_system_value(std::string_view id) {
  writes_.push_back({"DELETE FROM zoa_dezu_system WHERE id = ?", {std::string(id)}});
}

void DbWriteList::put_mqtt_blob(std::string_view id, std::string blob) {
  writes_.push_back({"DELETE FROM mqtt WHERE id = ?", {std::string(id)}});
  writes_.push_back({"INSERT INTO mqtt (id, blob) VALUES (?, ?)", {std::string(id), Blob{std::move(blob)}}});
}

Result<> DbWriteList::run_all(sqlite::Connection& writer) const {
  if (const auto begun = writer.execute("BEGIN IMMEDIATE"); !begun) return begun;
  for (const Write& write : writes_) {
    if (const auto written = writer.query(write.sql, write.values); !written) return passed_on(written);
    if (write.needs_row && writer.changed_rows() == 0) return internal_error("The row to update does not exist.");
  }
  return writer.execute("COMMIT");
}

Result<> DbWriteList::apply(sqlite::Connection& writer) const {
  auto applied = run_all(writer);
  if (!applied) (void)writer.execute("ROLLBACK");  // fails only where SQLite has rolled back by itself
  return applied;
}

}  // namespace zoa_edge_api
