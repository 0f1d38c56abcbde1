#include "zoa-edge-api/core/service/upgrade.h"

#include <unistd.h>

#include "audio_common/logging.h"
#include "base/files.h"
#include "zoa-edge-api/core/db/db_manager.h"
#include "zoa-edge-api/core/service/own_files.h"
#include "zoa-edge-api/records/data_store.h"
#include "zoa-edge-api/resource_impls/paging_source/db.h"

namespace zoa_edge_api {

namespace {

namespace log = audio_common::log;

constexpr std::string_view log_target = "zoa_dezu_api::upgrade_main";
constexpr const char* data_store_file = "/etc/vereviz/zuzov-idiz/data_store.json";

Result<DataVersion> stored_version() {
  // One that only reads could not remove the write-ahead log's files behind it.
  auto connection = sqlite::Connection::open(database_file, sqlite::Connection::Mode::write);
  if (!connection) return passed_on(connection);
  const auto row = DbReader(std::move(*connection)).system_value(version_row);
  if (!row && row.error().kind == ErrorKind::DatabaseEntryNotFound) return internal_error("Version number not set");
  if (!row) return passed_on(row);
  const auto version = json::read<DataVersion>(*row);
  if (version) return *version;
  log::error(log_target, "{}", version.error().message());
  return internal_error("Upgrade failed. Version Error: Could not determine running zoa edge version.");
}

Result<PagingSourceCollectionData> defaults_of_data_store() {
  PagingSourceCollectionData defaults;
  const auto content = base::read_file(data_store_file);
  if (!content && content.error() == std::errc::no_such_file_or_directory) {
    log::info(log_target, "Data store file does not exist.");
    return defaults;
  }
  if (!content) return internal_error("Could not read {}: {}", data_store_file, content.error().message());
  const auto store = json::read<DataStore>(*content);
  if (!store) return internal_error("Could not read {}: {}", data_store_file, store.error().message());
  const auto& profiles = store->data.audio_profiles;
  if (profiles && profiles->latency) defaults.default_latency = profiles->latency->paging;
  if (profiles && profiles->sound) defaults.default_sound_profile = profiles->sound->paging;
  return defaults;
}

Result<> store(const PagingSourceCollectionData& defaults) {
  audio_common::asio::io_context loop(1);
  const auto db = DbManager::open(loop.get_executor(), database_file);
  if (!db) return passed_on(db);
  DbWriteList writes;
  if (defaults.default_latency || defaults.default_sound_profile) {
    const auto merged = paging_source::update_collection_defaults(writes, (*db)->reader(), defaults);
    if (!merged) return passed_on(merged);
  }
  writes.put_system_value(version_row, json::compact(current_data_version));

  Result<> stored;
  audio_common::asio::co_spawn(loop, (*db)->schedule(std::move(writes)),
                               [&](const std::exception_ptr& fault, auto result) {
                                 if (fault) std::rethrow_exception(fault);
                                 stored = std::move(result);
                               });
  loop.run();
  return stored;
}

Result<> upgrade() {
  if (::access(database_file, F_OK) != 0 && errno == ENOENT) return {};
  const auto version = stored_version();
  if (!version) return passed_on(version);
  if (*version == current_data_version) return {};
  const auto defaults = defaults_of_data_store();
  if (!defaults) return passed_on(defaults);
  log::info(log_target, "Upgrading the database from {} to {}.", json::compact(*version),
            json::compact(current_data_version));
  return store(*defaults);
}

}  // namespace

std::expected<void, std::string> run_upgrade() {
  const auto upgraded = upgrade();
  if (!upgraded) return std::unexpected(upgraded.error().text());
  return {};
}

}  // namespace zoa_edge_api
