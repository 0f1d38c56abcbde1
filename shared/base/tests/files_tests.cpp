#include <sys/stat.h>
#include <thread>

#include "base/files.h"
#include "support.h"

namespace base {
namespace {

std::size_t entries_of(const TemporaryDirectory& directory) {
  return std::distance(std::filesystem::directory_iterator(directory.path()), {});
}

// A missing file must stay apart from an empty or unreadable one: only then does a database begin anew.
TEST(MappedFile, GivesWhatReadingGives) {
  const TemporaryDirectory directory;
  const std::string path = directory / "db.json";
  EXPECT_EQ(MappedFile::open(path).error(), std::errc::no_such_file_or_directory);
  EXPECT_EQ(MappedFile::open(directory.path()).error(), std::errc::is_a_directory);
  for (const std::size_t size : {0, 1, 4096, 100'001}) {
    const std::string content(size, 'x');
    write_text(path, content);
    const auto file = MappedFile::open(path);
    ASSERT_TRUE(replace_file(path, "another"));
    EXPECT_EQ(file.value().text(), content);
  }
}

TEST(ReplaceFile, KeepsOwnerAndModeAndLeavesNothingBehind) {
  const TemporaryDirectory directory;
  const std::string path = directory / "db.json";
  write_text(path, "a much longer old content");
  ::chmod(path.c_str(), 0640);
  const bool is_root = ::getuid() == 0;
  if (is_root) {
    ASSERT_EQ(::chown(path.c_str(), 12, 34), 0);
  }
  ASSERT_TRUE(replace_file(path, "new"));
  struct stat status;
  ::stat(path.c_str(), &status);
  EXPECT_EQ(read_text(path), "new");
  EXPECT_EQ(status.st_mode & 07777, 0640u);
  if (is_root) {
    EXPECT_TRUE(status.st_uid == 12 && status.st_gid == 34);
  }
  EXPECT_EQ(entries_of(directory), 1u);
}

TEST(ReplaceFile, AnOlderContentNeverReplacesANewerOne) {
  const TemporaryDirectory directory;
  const std::string path = directory / "db.json";
  const Snapshot older = next_snapshot(), newer = next_snapshot();
  ASSERT_TRUE(replace_file(path, "newer", newer));
  EXPECT_TRUE(replace_file(path, "older", older));
  EXPECT_EQ(read_text(path), "newer");

  // A failed write does not count: the same content may be tried again.
  const std::string later = directory / "later/db.json";
  const Snapshot snapshot = next_snapshot();
  EXPECT_EQ(replace_file(later, "x", snapshot).error(), std::errc::no_such_file_or_directory);
  std::filesystem::create_directory(directory / "later");
  EXPECT_TRUE(replace_file(later, "x", snapshot));
  EXPECT_EQ(read_text(later), "x");
}

TEST(ReplaceFile, ManyWritersLeaveTheNewestContentWhole) {
  const TemporaryDirectory directory;
  const std::string path = directory / "db.json";
  std::vector<std::jthread> writers;
  std::mutex mutex;
  int state = 0;
  for (int thread = 0; thread < 8; ++thread)
    writers.emplace_back([&] {
      for (int i = 0; i < 25; ++i) {
        std::unique_lock lock(mutex);
        const std::string content(10'000, char('a' + ++state % 26));
        const Snapshot snapshot = next_snapshot();
        lock.unlock();
        EXPECT_TRUE(replace_file(path, content, snapshot));
        const std::string seen = *read_file(path);
        EXPECT_EQ(seen, std::string(10'000, seen[0]));
      }
    });
  writers.clear();
  EXPECT_EQ(read_text(path), std::string(10'000, char('a' + state % 26)));
}

TEST(ReplaceFile, RemovesWhatAPowerCutLeft) {
  const TemporaryDirectory directory;
  const std::string leftover = directory / ".atomicwriteAbc123";
  std::filesystem::create_directory(leftover);
  write_text(leftover + "/tmpfile.tmp", "half");
  ASSERT_TRUE(replace_file(directory / "a", "x"));
  EXPECT_EQ(entries_of(directory), 1u);
}

// Another process may delete its files at any instant of a write. Memory is quick enough to meet them all.
TEST(RemoveLeftovers, CostsNoWriterHisFile) {
  const std::string folder = "/dev/shm/files_test_" + std::to_string(::getpid());
  std::filesystem::create_directory(folder);
  {
    const std::jthread remover([&](const std::stop_token& ended) {
      while (!ended.stop_requested()) remove_leftovers(folder);
    });
    for (int i = 0; i < 2000; ++i) {
      const auto written = replace_file(folder + "/a", "x");
      if (!written) FAIL() << written.error().message();
    }
  }
  EXPECT_EQ(std::filesystem::remove_all(folder), 2u);
}

TEST(ReadFile, TakesNoMoreThanItsCap) {
  const TemporaryDirectory directory;
  write_text(directory / "ten", "0123456789");
  EXPECT_EQ(read_file(directory / "ten", 10), "0123456789");
  EXPECT_EQ(read_file(directory / "ten", 9).error(), std::errc::file_too_large);
  EXPECT_EQ(read_file(directory / "none").error(), std::errc::no_such_file_or_directory);
  EXPECT_FALSE(read_file("/proc/self/status")->empty());
  EXPECT_EQ(read_file("/dev/zero", 1000).error(), std::errc::file_too_large);
}

TEST(ReplaceFile, SetsAModeWhenAskedTo) {
  const TemporaryDirectory directory;
  const std::string path = directory / "keys.json";
  for (const unsigned mode : {0666u, 0600u}) {
    ASSERT_TRUE(replace_file(path, "{}", FileMode(mode)));
    EXPECT_EQ(unsigned(std::filesystem::status(path).permissions()), mode);
  }
}

}  // namespace
}  // namespace base
