#include "zoa-edge-replicate/files/site_files.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <grp.h>

#include "zoa-edge-replicate/files/file_system.h"

namespace zoa_edge_replicate::files {

namespace {

enum Use : unsigned {
  always_saved = 1 << 0,  // a backup fails without it
  saved = 1 << 1,         // in a backup where it exists
  content = 1 << 2,       // audio: in a backup on request
  needed = 1 << 3,        // an import fails without it
  stale = 1 << 4,         // would not fit a restored site: deleted before a restore and by a revert
  in_transaction = 1 << 5,
  leader_only = 1 << 6,
  alone = 1 << 7,  // a directory of which an archive may not touch the content
  essential = always_saved | needed | in_transaction,
};

struct SiteFile {
  const char* path;
  const char* group;  // null: no archive may bring it
  mode_t mode;
  unsigned uses;
};

// In the order of a backup.
constexpr SiteFile site_files[] = {
    {data_store_path, "zuzov-idiz", 0640, essential | leader_only},
    {"/etc/vereviz/zuzov-idiz/site_status.json", "zuzov-idiz", 0640, essential},
    {site_settings_path, "zuzov-idiz", 0640, essential},
    {site_configuration_path, "zuzov-idiz", 0640, essential | leader_only},
    {"/etc/vereviz/trackvault/db.json", "trackvault", 0660, essential | leader_only},
    {"/etc/vereviz/trackvault/settings.json", "trackvault", 0660, essential | leader_only},
    {"/etc/vereviz/trackvault/static/", "trackvault", 0775, always_saved},
    {"/etc/vereviz/cuecaster/config.json", "cuecaster", 0660, saved | stale | in_transaction | leader_only},
    {flash_content_path, "trackvault", 0775, saved | content},
    {card_content_path, "storage", 0775, saved | content},
    {card_areas_path, "storage", 0775, alone},
    {"/etc/vereviz/zoa-edge-api/db.json", "zuzov-idiz", 0664, saved | needed | in_transaction | leader_only},
    {"/etc/vereviz/zoa-edge-api/db.sqlite", "zuzov-idiz", 0644, saved | needed | in_transaction | leader_only},
    {"/etc/vereviz/zoa-edge-api/db.sqlite-wal", "zuzov-idiz", 0644, saved | stale | in_transaction | leader_only},
    {"/etc/vereviz/zoa-edge-api/db.sqlite-shm", nullptr, 0, stale | leader_only},
    {"/etc/vereviz/zoa-edge-api/transactions.sqlite", nullptr, 0, stale},
};

bool takes_part(const SiteFile& file, WithSettings settings) {
  return settings == WithSettings::Yes || std::string_view(file.path) != site_settings_path;
}

Paths paths_with(unsigned any_of, WithSettings settings = WithSettings::Yes) {
  Paths paths;
  for (const SiteFile& file : site_files) {
    if ((file.uses & any_of) && takes_part(file, settings)) paths.push_back(file.path);
  }
  return paths;
}

// The card's area outlives a move of the audio to the flash; an archive with it would need a card wherever it goes.
bool is_in_backup(const SiteFile& file, WithContent with_content) {
  if (file.uses & always_saved) return true;
  if (!(file.uses & saved) || ((file.uses & content) && with_content == WithContent::No)) return false;
  return std::string_view(file.path) == card_content_path ? card_has_tracks() : exists(file.path);
}

gid_t group_id(const char* name) {
  group entry, *found = nullptr;
  std::vector<char> texts(1024);
  while (::getgrnam_r(name, &entry, texts.data(), texts.size(), &found) == ERANGE) texts.resize(2 * texts.size());
  return found ? found->gr_gid : 0;
}

}  // namespace

Paths get_required_backup_file_paths(WithContent with_content, WithSettings settings) {
  Paths paths;
  for (const SiteFile& file : site_files) {
    if (takes_part(file, settings) && is_in_backup(file, with_content)) paths.push_back(file.path);
  }
  return paths;
}

Paths get_required_restore_file_paths(WithSettings settings) { return paths_with(needed, settings); }
Paths get_files_to_delete_before_restore() { return paths_with(stale); }
Paths get_transaction_files() { return paths_with(in_transaction); }
Paths get_files_to_delete_on_revert() { return paths_with(in_transaction | stale); }
Paths get_leader_only_files() { return paths_with(leader_only); }

PermissionTable::PermissionTable(WithSettings settings) {
  for (const SiteFile& file : site_files) {
    if (!file.group || !takes_part(file, settings)) continue;
    const std::string_view path = file.path;
    records_.push_back({path, path.ends_with('/') && !(file.uses & alone), group_id(file.group), file.mode});
  }
}

const AllowedPath* PermissionTable::find(std::string_view path) const {
  const auto found = std::ranges::find_if(records_, [path](const AllowedPath& record) {
    return record.is_tree ? path.starts_with(record.path) : path == record.path;
  });
  return found == records_.end() ? nullptr : &*found;
}

bool card_has_tracks() {
  std::error_code unreadable;
  return std::filesystem::directory_iterator(std::string(card_content_path) + "tracks", unreadable) !=
         std::filesystem::directory_iterator();
}

bool is_leader() { return exists(site_configuration_path); }
bool is_follower() { return exists(site_settings_path); }

}  // namespace zoa_edge_replicate::files
