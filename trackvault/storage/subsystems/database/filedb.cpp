#include "trackvault/storage/subsystems/database/filedb.h"

#include <filesystem>

#include "audio_common/logging.h"
#include "base/at_end.h"
#include "base/files.h"

namespace trackvault::storage::subsystems::database {

namespace {

namespace fs = std::filesystem;
namespace log = audio_common::log;
using audio_common::Task;

constexpr std::string_view log_target = "trackvault::subsystems::database::filedb";
constexpr std::chrono::seconds write_interval(60);

// "db.json.unreadable-1", "db.json.unreadable-2": unreadable files are kept for whoever can mend them.
fs::path set_aside_path(const fs::path& path, int number) {
  return fs::path(path) += fmt::format(".unreadable-{}", number);
}

fs::path folder_of(const fs::path& path) { return path.has_parent_path() ? path.parent_path() : "."; }

std::vector<fs::path> set_aside_files(const fs::path& path, std::error_code& error) {
  std::vector<fs::path> files;
  const std::string prefix = path.filename().string() + ".unreadable-";
  for (auto entry = fs::directory_iterator(folder_of(path), error); !error && entry != fs::directory_iterator();
       entry.increment(error)) {
    if (entry->path().filename().string().starts_with(prefix)) files.push_back(entry->path());
  }
  return files;
}

std::error_code set_aside(const fs::path& path) {
  std::error_code error;
  int number = 1;
  while (fs::exists(fs::symlink_status(set_aside_path(path, number), error))) ++number;
  fs::rename(path, set_aside_path(path, number), error);
  if (error == std::errc::no_such_file_or_directory) error.clear();
  if (error)
    log::error(log_target, "Could not set the unreadable database file aside. Error: {}", error.message());
  else
    log::warn(log_target, "The unreadable database file is kept as {}", set_aside_path(path, number).string());
  return error;
}

LoadedDB start_without(const std::string& path, std::string_view fault) {
  log::error(log_target, "Database is corrupt. Tracklist will be recreated. Error: {}", fault);
  return {.content = FullDB::fresh(), .unreadable_in_place = bool(set_aside(path))};
}

}  // namespace

LoadedDB load(const std::string& path) {
  const auto file = base::MappedFile::open(path);
  if (!file && file.error() == std::errc::no_such_file_or_directory) {
    log::info(log_target, "Could not open database file. Creating a new one");
    return {.content = FullDB::fresh()};
  }
  if (!file) return start_without(path, file.error().message());
  auto content = json::read<FullDB>(file->text());
  if (!content) return start_without(path, content.error().message());
  return {.content = std::move(*content), .is_on_disk = true};
}

FileDB::FileDB(audio_common::asio::any_io_executor executor, std::string path, LoadedDB loaded,
               audio_common::Clock& clock)
    : database(std::move(loaded.content)),
      path_(std::move(path)),
      clock_(clock),
      writing_(std::move(executor)),
      saved_(loaded.is_on_disk ? database.revision() : base::Snapshot()),
      unreadable_in_place_(loaded.unreadable_in_place) {}

Task<std::expected<void, std::error_code>> FileDB::sync(base::Snapshot wanted) {
  const auto writing = co_await writing_.lock();
  // Whoever wrote while we waited may have written our state, too.
  if (deleted_ || saved_ >= wanted) co_return std::expected<void, std::error_code>();

  if (unreadable_in_place_) {
    const auto error = co_await audio_common::blocking([&] { return set_aside(path_); });
    if (error) co_return std::unexpected(error);
    unreadable_in_place_ = false;
  }

  const base::Snapshot revision = database.revision();
  auto write = [&, content = std::make_unique<const FullDB>(database.content())]() mutable {
    std::string text;
    text.reserve(text_size_ + text_size_ / 16);
    json::append(text, json::type_of<FullDB>(), content.get(), {.sorted = true});
    text_size_ = text.size();
    content.reset();  // from here on the store changes its records in place again
    return base::replace_file(path_, text, revision);
  };
  auto written = co_await audio_common::blocking(std::move(write));
  if (written) saved_ = revision;
  co_return written;
}

Task<> FileDB::run() {
  const base::AtEnd ending([this] {
    if (!deleted_) log::info(log_target, "Dropping FileDB, saving to disk.");
  });
  for (;;) {
    co_await clock_.sleep(write_interval);
    const auto written = co_await sync();
    if (!written) {
      log::warn("trackvault::trackvault::monitor", "Error while writing database atomicly to file: {}",
                written.error().message());
    }
  }
}

bool FileDB::has_set_aside_file() const {
  std::error_code unknown;
  return unreadable_in_place_ || !set_aside_files(path_, unknown).empty() || unknown;
}

Task<> FileDB::delete_files() {
  const auto writing = co_await writing_.lock();
  deleted_ = true;
  std::error_code ignored;
  std::vector<fs::path> files = set_aside_files(path_, ignored);
  files.push_back(path_);
  for (const fs::path& file : files) {
    std::error_code error;
    fs::remove(file, error);
    if (error) log::error(log_target, "Could not delete {}. Error: {}", file.string(), error.message());
  }
  base::remove_leftovers(folder_of(path_));
}

}  // namespace trackvault::storage::subsystems::database
