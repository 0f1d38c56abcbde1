#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include "audio_common/log_records.h"
#include "support.h"

namespace audio_common {
namespace {

TEST(LogRecords, GoToStandardErrorWhateverTheFilterSays) {
  const Outcome outcome = in_child([] {
    ::setenv("LOG_FILTER", "off", 1);
    ::setenv("JOURNAL_STREAM", "1:2", 1);
    init_record_logging("program", Level::warn);
    log::warn("program::part", "told");
    log::info("program::part", "not told");
  });
  EXPECT_EQ(outcome.err, "WARN  [program::part] told\n");
  EXPECT_EQ(outcome.out, "");
}

TEST(LogRecords, GoToTheJournalWhenStandardErrorIsItsStream) {
  const TemporaryDirectory directory;
  sockaddr_un address{.sun_family = AF_UNIX};
  (directory / "journal").copy(address.sun_path, sizeof address.sun_path - 1);
  const int journal = ::socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0);
  ASSERT_EQ(::bind(journal, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  const Outcome outcome = in_child([&] {
    struct stat status;
    ::fstat(STDERR_FILENO, &status);
    ::setenv("JOURNAL_STREAM", fmt::format("{}:{}", status.st_dev, status.st_ino).c_str(), 1);
    LogRecords("program", address.sun_path).write(Level::error, "part", "a\nb");
  });
  char record[200];
  const auto size = std::max<ssize_t>(::read(journal, record, sizeof record), 0);
  ::close(journal);
  using namespace std::string_view_literals;
  EXPECT_EQ(std::string_view(record, size),
            "PRIORITY=3\nSYSLOG_IDENTIFIER=program\nTARGET=part\nMESSAGE\n\3\0\0\0\0\0\0\0a\nb\n"sv);
  EXPECT_EQ(outcome.err, "");
}

}  // namespace
}  // namespace audio_common
