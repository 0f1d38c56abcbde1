#include "audio_common/logging.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <optional>
#include <string>
#include <strings.h>
#include <unistd.h>
#include <vector>

#include "audio_common/log_records.h"
#include "base/text.h"
#include "json/utf8.h"

namespace audio_common {

namespace {

struct Filter {
  struct Entry {
    std::string target;
    Level level;
  };
  std::vector<Entry> entries;  // one per target, shortest target first
  std::string message_text;    // a message must contain it

  void set(std::string_view target, Level level) {
    const auto same = std::ranges::find(entries, target, &Entry::target);
    if (same != entries.end())
      same->level = level;
    else
      entries.push_back({std::string(target), level});
  }
  Level level_of(std::string_view target) const {
    for (auto entry = entries.rbegin(); entry != entries.rend(); ++entry)
      if (target.starts_with(entry->target)) return entry->level;
    return Level::off;
  }
};

// Written only when logging is set up.
Filter filter{{{"", Level::error}}, ""};
Level most_verbose = Level::error;
bool to_journal = false;
const LogRecords* records = nullptr;  // never freed: the pool's threads may log while the process ends

constexpr std::string_view level_names[] = {"off", "error", "warn", "info", "debug", "trace"};
constexpr std::string_view prefixes[][2] = {
    {"", ""},
    {"<ERROR   > ", "<3> "},
    {"<WARNING > ", "<4> "},
    {"<INFO    > ", "<6> "},
    {"<DEBUG   > ", "<7> "},
    {"<TRACE   > ", "<7> "},
};

std::optional<Level> parse_level(std::string_view name) {
  for (std::size_t i = 0; i < std::size(level_names); ++i)
    if (name.size() == level_names[i].size() && !strncasecmp(name.data(), level_names[i].data(), name.size()))
      return Level(i);
  return std::nullopt;
}

void warn_of_spec(std::string_view part, std::string_view reason = "") {
  fmt::print(stderr, "warning: invalid logging spec '{}', ignoring it{}\n", part, reason);
}

void read_entry(std::string_view entry, Filter& filter) {
  const auto equals = entry.find('=');
  if (equals == entry.npos) {
    if (const auto level = parse_level(entry)) return filter.set("", *level);
    return filter.set(entry, Level::trace);
  }
  const auto target = base::trimmed(entry.substr(0, equals)), level_name = base::trimmed(entry.substr(equals + 1));
  if (level_name.find('=') != level_name.npos) return warn_of_spec(entry);
  if (level_name.empty()) return filter.set(target, Level::trace);
  const auto level = parse_level(level_name);
  if (!level) return warn_of_spec(level_name);
  filter.set(target, *level);
}

Filter read_filter(std::string_view spec) {
  Filter filter;
  const auto slash = spec.find('/');
  if (slash != spec.npos && spec.find('/', slash + 1) != spec.npos) {
    warn_of_spec(spec, " (too many '/'s)");
    return filter;
  }
  if (slash != spec.npos) filter.message_text = spec.substr(slash + 1);
  std::string_view entries = spec.substr(0, slash);
  while (!entries.empty()) {
    const auto comma = std::min(entries.find(','), entries.size());
    if (const auto entry = base::trimmed(entries.substr(0, comma)); !entry.empty()) read_entry(entry, filter);
    entries.remove_prefix(std::min(comma + 1, entries.size()));
  }
  return filter;
}

[[noreturn]] void end_on_exception() {
  try {
    if (const auto exception = std::current_exception()) std::rethrow_exception(exception);
  } catch (const std::exception& e) {
    fatal(std::string("uncaught exception: ") + e.what());
  } catch (...) {
    fatal("uncaught exception of unknown type");
  }
  fatal("terminated without an exception");
}

void prepare_process() {
  // A peer that hangs up must not end the service.
  std::signal(SIGPIPE, SIG_IGN);
  std::set_terminate(end_on_exception);
}

}  // namespace

void init_logging(std::initializer_list<Directive> defaults) {
  prepare_process();
  to_journal = std::getenv("RODOD_SYSTEMD") != nullptr;

  Filter chosen;
  const char* const spec = std::getenv("LOG_FILTER");
  if (spec && json::is_utf8(spec))
    chosen = read_filter(spec);
  else
    for (const Directive& directive : defaults) chosen.set(directive.target, directive.level);
  if (chosen.entries.empty()) chosen.set("", Level::error);
  std::ranges::stable_sort(chosen.entries, {}, [](const auto& entry) { return entry.target.size(); });

  most_verbose = std::ranges::max(chosen.entries, {}, &Filter::Entry::level).level;
  filter = std::move(chosen);
}

void init_record_logging(std::string_view syslog_identifier, Level level) {
  prepare_process();
  filter = {{{"", level}}, ""};
  most_verbose = level;
  records = new LogRecords(syslog_identifier);
}

bool log_enabled(Level level, std::string_view target) {
  return level <= most_verbose && level <= filter.level_of(target);
}

void log_text(Level level, std::string_view target, std::string_view text) {
  if (!log_enabled(level, target) || text.find(filter.message_text) == text.npos) return;
  if (records) return records->write(level, target, text);
  const std::string line = fmt::format("{}{}\n", prefixes[int(level)][to_journal], text);
  // Through stdio, so that the line keeps its place among what the program prints itself.
  flockfile(stdout);
  fwrite_unlocked(line.data(), 1, line.size(), stdout);
  fflush_unlocked(stdout);
  funlockfile(stdout);
}

void fatal(std::string_view text) {
  const std::string line = fmt::format("{}{}\n", to_journal ? "<2> " : "<CRITICAL> ", text);
  [[maybe_unused]] const auto written = ::write(STDERR_FILENO, line.data(), line.size());
  std::signal(SIGABRT, SIG_DFL);
  std::abort();
}

}  // namespace audio_common
