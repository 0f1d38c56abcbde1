#include "audio_common/local_time.h"

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <sys/stat.h>

#include "audio_common/logging.h"
#include "base/files.h"

namespace audio_common {

namespace {

constexpr std::string_view log_target = "audio_common::time";
constexpr const char* zone_link = "/etc/localtime";
constexpr std::size_t largest_zone_file = 1 << 20;

std::expected<TimeZone, std::string> parse_zone(const std::string& content, bool only_footer) {
  if (!only_footer) return TimeZone::from_file(content);
  const auto footer = zone_footer(content);
  if (!footer) return std::unexpected(footer.error());
  const auto rule = ZoneRule::parse(*footer);
  if (!rule) return std::unexpected(rule.error());
  return TimeZone(*rule);
}

// Which file the zone came from.
struct Origin {
  dev_t device = 0;
  ino_t inode = 0;
  std::int64_t seconds = 0, nanoseconds = 0;

  static std::optional<Origin> of(const char* path) {
    struct stat status;
    if (::stat(path, &status) != 0) return std::nullopt;
    return Origin{status.st_dev, status.st_ino, status.st_mtim.tv_sec, status.st_mtim.tv_nsec};
  }
  bool operator==(const Origin&) const = default;
};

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

TimeZone local_zone() {
  static std::mutex mutex;
  static std::optional<std::optional<Origin>> known;  // the inner one is empty where there is no file
  static ReadZone read;

  const auto origin = Origin::of(zone_link);
  std::lock_guard lock(mutex);
  if (known != origin) {
    read = read_zone(zone_link);
    known = origin;
  }
  if (!read.problem.empty()) log::warn(log_target, "{}", read.problem);
  return read.zone;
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
