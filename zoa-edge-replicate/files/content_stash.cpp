#include "zoa-edge-replicate/files/content_stash.h"

#include <cstdio>
#include <fmt/format.h>

#include "glib_support/log.h"
#include "zoa-edge-replicate/files/file_system.h"
#include "zoa-edge-replicate/files/placement.h"
#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::files {

using namespace glib_support;

namespace {

struct Content {
  const char* path;
  std::string live() const { return without_final_slash(path); }
  std::string stash() const { return live() + "_stash"; }
};
constexpr Content on_card{card_content_path};
constexpr Content on_flash{flash_content_path};

bool move(const std::string& from, const std::string& to) {
  if (std::rename(from.c_str(), to.c_str()) == 0) return true;
  const int error = errno;
  log_warning("Renaming {} failed", from);
  errno = error;
  return false;
}

// Even where there is no audio there must be a stash: only so does a revert take away what a restore has brought.
Placed make_live(const char* path) {
  const PermissionTable table(WithSettings::No);
  const Placed made = make_directory(path, *table.find(path));
  if (!made && made.error().kind == PlacementFailure::Kind::Permissions) {
    log_error("Could not correct permission at {}: {}", without_final_slash(path), made.error().text);
  }
  return made;
}

bool stash_card() {
  for (const char* path : {card_areas_path, card_content_path}) {
    // A directory that can't be made means that there is no card.
    const Placed made = make_live(path);
    if (!made) return made.error().kind == PlacementFailure::Kind::Writing;
  }
  return move(on_card.live(), on_card.stash());
}

bool stash_flash() {
  if (const Placed made = make_live(on_flash.path); !made) {
    if (made.error().kind == PlacementFailure::Kind::Writing) {
      log_error("Could not create {}: {}", on_flash.live(), made.error().text);
    }
    return false;
  }
  if (move(on_flash.live(), on_flash.stash())) return true;
  log_error("Could not stash content on internal flash: {}", errno_text());
  return false;
}

// Both, whatever becomes of the first.
bool for_each_stash(bool (*step)(const Content&)) {
  bool succeeded = true;
  for (const Content& content : {on_card, on_flash}) {
    if (exists(content.stash()) && !step(content)) succeeded = false;
  }
  return flush() && succeeded;
}

}  // namespace

bool content_stash_blocking() {
  const bool stashed = stash_card() && stash_flash();
  return flush() && stashed;
}

bool content_make_room_for_stash_blocking() {
  return for_each_stash([](const Content& content) { return remove_tree(content.live()); });
}

bool content_replace_from_stash_blocking() {
  return for_each_stash([](const Content& content) { return move(content.stash(), content.live()); });
}

void content_remove_stash_blocking() {
  for_each_stash([](const Content& content) { return remove_tree(content.stash()); });
}

bool card_stash_exists() { return exists(on_card.stash()); }

bool remove_stray_flash_stash() { return remove_tree(on_flash.stash()); }

bool set_stray_card_stash_aside() {
  if (!card_stash_exists()) return true;
  std::string free_name;
  for (int number = 1; free_name.empty() || exists(free_name); ++number) {
    free_name = fmt::format("{}_{}", on_card.stash(), number);
  }
  if (!move(on_card.stash(), free_name)) return false;
  log_warning("{} belongs to no transaction. It is kept as {}.", on_card.stash(), free_name);
  return true;
}

}  // namespace zoa_edge_replicate::files
