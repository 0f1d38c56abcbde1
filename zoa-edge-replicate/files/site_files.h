// The site's files: which of them takes part in what, and with which group and mode it is written. Any thread.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <sys/types.h>
#include <vector>

namespace zoa_edge_replicate::files {

inline constexpr const char* site_settings_path = "/etc/vereviz/zuzov-idiz/settings.json";
inline constexpr const char* data_store_path = "/etc/vereviz/zuzov-idiz/data_store.json";
inline constexpr const char* site_configuration_path = "/etc/vereviz/zuzov-idiz/v2_configuration.json";
inline constexpr const char* flash_content_path = "/etc/vereviz/trackvault/storage/";
inline constexpr const char* card_areas_path = "/var/spool/storage/SD_DISK/areas/";
inline constexpr const char* card_content_path = "/var/spool/storage/SD_DISK/areas/trackvault/";

// A path that ends with "/" is a directory.
using Paths = std::vector<std::string>;

// An export leaves the site settings out: they say who this device is.
enum class WithSettings : bool { No, Yes };
enum class WithContent : bool { No, Yes };

Paths get_required_backup_file_paths(WithContent content, WithSettings settings);
Paths get_required_restore_file_paths(WithSettings settings);
Paths get_files_to_delete_before_restore();
Paths get_transaction_files();
Paths get_files_to_delete_on_revert();
Paths get_leader_only_files();

struct AllowedPath {
  std::string_view path;
  bool is_tree;  // it stands for all below it too
  gid_t group;   // 0 where the group doesn't exist
  mode_t mode;
};

class PermissionTable {
 public:
  explicit PermissionTable(WithSettings settings);
  // The first record that allows a canonical path, or null.
  const AllowedPath* find(std::string_view path) const;

 private:
  std::vector<AllowedPath> records_;
};

bool card_has_tracks();

bool is_leader();
bool is_follower();  // true on a leader too: only a device without a site is neither

}  // namespace zoa_edge_replicate::files
