#include "trackvault/start_up/music_directory.h"

#include <cstdlib>
#include <pwd.h>
#include <sstream>
#include <string_view>
#include <unistd.h>

#include "base/files.h"

namespace trackvault::start_up {

namespace {

std::string home_directory() {
  const char* home = std::getenv("HOME");
  if (home && *home) return home;
  const passwd* account = ::getpwuid(::getuid());
  return account ? account->pw_dir : "";
}

}  // namespace

std::optional<std::string> music_directory() {
  const char* configured = std::getenv("XDG_CONFIG_HOME");
  const std::string config = configured && *configured == '/' ? configured : home_directory() + "/.config";
  const auto text = base::read_file(config + "/user-dirs.dirs");
  if (!text) return std::nullopt;

  // XDG_MUSIC_DIR="$HOME/Music"
  constexpr std::string_view key = "XDG_MUSIC_DIR=\"", home = "$HOME";
  std::istringstream lines(*text);
  for (std::string line; std::getline(lines, line);) {
    if (!line.starts_with(key)) continue;
    const std::string value = line.substr(key.size(), line.rfind('"') - key.size());
    return value.starts_with(home) ? home_directory() + value.substr(home.size()) : value;
  }
  return std::nullopt;
}

}  // namespace trackvault::start_up
