#include "audio_common/local_time.h"

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <sys/stat.h>

#include "audio_common/logging.h"
#include "base/files.h"

namespace audio_common {

namespace {

constexpr std::string_view log_target = "audio_common::time";
constexpr std::size_t largest_zone_file = 1 << 20;

std::expected<TimeZone, std::string> parse_zone(const std::string& content, bool only_footer) {
  if (!only_footer) return TimeZone::from_file(content);
  const auto footer = zone_footer(content);
  if (!footer) return std::unexpected(footer.error());
  const auto rule = ZoneRule::parse(*footer);
  if (!rule) return std::unexpected(rule.error());
  return TimeZone(*rule);
}

}  // namespace

ReadZone read_zone(const std::string& path) {
  char canonical[PATH_MAX];
  if (!::realpath(path.c_str(), canonical))
    return {{}, fmt::format("Failed to check localtime symlink: {}", std::strerror(errno))};
  const auto unusable = [](std::string_view reason, TimeZone instead = {}) {
    return ReadZone{std::move(instead), fmt::format("Failed to parse timezone file: {}", reason)};
  };
  // A file of this name is made for the rule in its footer; its tables may be those of another zone.
  const bool only_footer = std::string_view(canonical).ends_with("/posix");
  const auto content = base::read_file(canonical, largest_zone_file);
  if (!content) return unusable(content.error().message());
  auto zone = parse_zone(*content, only_footer);
  if (zone) return {std::move(*zone), {}};
  return unusable(zone.error(), only_footer ? TimeZone::from_file(*content).value_or(TimeZone()) : TimeZone());
}

std::optional<ZoneFile::State> ZoneFile::state() const {
  struct stat status;
  if (::stat(path_.c_str(), &status) != 0) return std::nullopt;
  return State{status.st_dev, status.st_ino, status.st_ctim.tv_sec, status.st_ctim.tv_nsec};
}

TimeZone ZoneFile::zone() {
  const std::lock_guard lock(mutex_);
  const auto now = state();
  if (!now || known_ != now) {
    read_ = read_zone(path_);
    known_ = read_.problem.empty() ? now : std::nullopt;
  }
  if (!read_.problem.empty()) log::warn(log_target, "{}", read_.problem);
  return read_.zone;
}

TimeZone local_zone() {
  static ZoneFile file("/etc/localtime");
  return file.zone();
}

DateTime local_now(const Clock& clock) { return local_zone().local(clock.wall()); }

std::expected<std::string, std::string> zone_footer(std::string_view content) {
  if (content.size() < 5 || (content[4] != '2' && content[4] != '3'))
    return std::unexpected("Unsupported tzfile version.");
  if (content.back() != '\n') return std::unexpected("Invalid end of tz file.");
  content.remove_suffix(1);
  const auto start = content.rfind('\n');
  if (start == content.npos) return std::unexpected("Start of footer not found in tz file.");
  const auto footer = trim_after_last_digit(content.substr(start + 1));
  if (footer.empty()) return std::unexpected("Empty posix string in tz file.");
  return std::string(footer);
}

std::string_view trim_after_last_digit(std::string_view text) {
  return text.substr(0, text.find_last_of("0123456789") + 1);
}

}  // namespace audio_common
