#include "zoa-edge-api/core/db/db_reader.h"

namespace zoa_edge_api {

Result<sqlite::Row> DbReader::select(std::string_view table, std::string_view column, sqlite::Value id) const {
  auto rows = connection_.query(fmt::format("SELECT {} FROM {} WHERE id = ?", column, table), {std::move(id)});
  if (!rows) return passed_on(rows);
  if (rows->empty()) return failure(ErrorKind::DatabaseEntryNotFound, "{}", table);
  return std::move(rows->front());
}

Result<std::string> DbReader::select_bytes(std::string_view table, std::string_view column, sqlite::Value id) const {
  const auto row = select(table, column, std::move(id));
  if (!row) return passed_on(row);
  return row->bytes(0);
}

Result<std::vector<PagingSourceRow>> DbReader::paging_source_rows() const {
  const auto found = connection_.query("SELECT id, blob FROM pagingSources ORDER BY rowid");
  if (!found) return passed_on(found);
  std::vector<PagingSourceRow> rows;
  for (const sqlite::Row& row : *found) {
    const auto id = row.uuid(0);
    if (!id) return passed_on(id);
    auto blob = row.bytes(1);
    if (!blob) return passed_on(blob);
    rows.push_back({*id, std::move(*blob)});
  }
  return rows;
}

Result<std::string> DbReader::paging_source_blob(const Uuid& id) const {
  return select_bytes("pagingSources", "blob", sqlite::stored(id));
}

Result<CollectionRow> DbReader::read_collection_blob(std::string_view name) const {
  const auto row = select("zoa_dezu_collections", "blob", std::string(name));
  if (!row) return passed_on(row);
  if (row->is_null(0)) return CollectionRow{std::string(name)};
  auto blob = row->bytes(0);
  if (!blob) return passed_on(blob);
  return CollectionRow{std::string(name), std::move(*blob)};
}

Result<std::string> DbReader::system_value(std::string_view id) const {
  return select_bytes("zoa_dezu_system", "value", std::string(id));
}

Result<std::string> DbReader::mqtt_blob(std::string_view id) const {
  return select_bytes("mqtt", "blob", std::string(id));
}

}  // namespace zoa_edge_api
