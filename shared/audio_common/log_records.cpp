#include "audio_common/log_records.h"

#include <cstdio>
#include <cstdlib>
#include <sys/stat.h>
#include <unistd.h>

namespace audio_common {

namespace {

struct LevelForm {
  std::string_view name, priority;
};
constexpr LevelForm level_forms[] = {{}, {"ERROR", "3"}, {"WARN", "4"}, {"INFO", "6"}, {"DEBUG", "7"}, {"TRACE", "7"}};

// The variable is inherited, also by a child whose standard error was redirected.
bool standard_error_is_journal() {
  const char* const stream = std::getenv("JOURNAL_STREAM");
  struct stat status;
  return stream && ::fstat(STDERR_FILENO, &status) == 0 && stream == fmt::format("{}:{}", status.st_dev, status.st_ino);
}

// The form with a length, in which a value may hold line ends.
void append_field(std::string& record, std::string_view name, std::string_view value) {
  record.append(name) += '\n';
  for (int shift = 0; shift < 64; shift += 8) record += char(std::uint64_t(value.size()) >> shift);
  record.append(value) += '\n';
}

}  // namespace

LogRecords::LogRecords(std::string_view syslog_identifier, std::string_view journal_socket)
    : identifier_(syslog_identifier) {
  if (standard_error_is_journal()) journal_.emplace(journal_socket);
}

void LogRecords::write(Level level, std::string_view target, std::string_view text) const {
  const LevelForm& form = level_forms[int(level)];
  if (journal_) {
    std::string record =
        fmt::format("PRIORITY={}\nSYSLOG_IDENTIFIER={}\nTARGET={}\n", form.priority, identifier_, target);
    append_field(record, "MESSAGE", text);
    if (journal_->send(record)) return;
  }
  const std::string line = fmt::format("{:<5} [{}] {}\n", form.name, target, text);
  std::fwrite(line.data(), 1, line.size(), stderr);
}

}  // namespace audio_common
