#include "trackvault/storage/storage_root.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include "audio_common/file_descriptor.h"
#include "audio_common/logging.h"

namespace trackvault::storage {

namespace fs = std::filesystem;
namespace log = audio_common::log;

namespace {

constexpr std::string_view log_target = "trackvault::trackvault::file_system_cleanup";

std::error_code system_error() { return {errno, std::generic_category()}; }

// Of the entry itself, not of what a link points to.
fs::file_type type_of(const fs::path& path) {
  std::error_code error;
  return fs::symlink_status(path, error).type();
}

// As the folder tells it: a look at each of ten thousand files takes a cold card a quarter of a minute.
fs::file_type type_of(const fs::directory_entry& entry) {
  std::error_code error;
  if (entry.is_symlink(error)) return fs::file_type::symlink;
  if (entry.is_directory(error)) return fs::file_type::directory;
  return entry.is_regular_file(error) ? fs::file_type::regular : fs::file_type::unknown;
}

// Calls the function with every entry of the folder, which it may remove; a folder that is missing has none.
std::error_code for_each_entry(const fs::path& folder, const auto& function) {
  std::error_code error;
  auto next = fs::directory_iterator(folder, error);
  while (!error && next != fs::directory_iterator()) {
    const fs::directory_entry entry = *next;
    next.increment(error);
    function(entry);
  }
  if (error == std::errc::no_such_file_or_directory) error.clear();
  return error;
}

}  // namespace

std::expected<std::uint64_t, std::error_code> free_space(const std::string& folder) {
  struct statvfs status;
  if (::statvfs(folder.c_str(), &status) != 0) return std::unexpected(system_error());
  const std::uint64_t available = std::uint64_t(status.f_bavail) * status.f_frsize;
  return available > always_free ? available - always_free : 0;
}

bool is_stored_file_name(std::string_view name) {
  return name.size() == 40 && name.find_first_not_of("0123456789abcdef") == name.npos;
}

std::string track_file_path(const std::string& root, std::string_view name) {
  return fmt::format("{}/tracks/{}/{}", root, name.substr(0, 2), name.substr(2));
}

bool has_track_file(const std::string& root, std::string_view name) {
  if (!is_stored_file_name(name)) return false;
  const fs::path file = track_file_path(root, name);
  return type_of(file) == fs::file_type::regular && type_of(file.parent_path()) == fs::file_type::directory &&
         type_of(file.parent_path().parent_path()) == fs::file_type::directory;
}

std::error_code make_folder(const std::string& path) {
  if (::mkdir(path.c_str(), 0777) == 0) return {};
  if (errno != EEXIST) return system_error();
  if (type_of(path) != fs::file_type::directory) return std::make_error_code(std::errc::not_a_directory);
  return {};
}

std::error_code sync_folder(const std::string& path) {
  const audio_common::FileDescriptor folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW));
  if (!folder || ::fsync(folder.get()) != 0) return system_error();
  return {};
}

std::expected<std::set<std::string>, std::error_code> files_below(const std::string& root,
                                                                  std::initializer_list<const char*> folders) {
  std::set<std::string> files;
  for (const char* name : folders) {
    const fs::path folder = fs::path(root) / name;
    std::error_code error;
    if (type_of(folder) != fs::file_type::directory) continue;
    auto entry = fs::recursive_directory_iterator(folder, error);
    for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
      if (type_of(*entry) == fs::file_type::regular) files.insert(entry->path().lexically_relative(root));
    }
    if (error) return std::unexpected(error);
  }
  return files;
}

std::error_code remove_undesired_files(const std::string& root, const std::set<std::string>& names) {
  std::error_code first, error;
  const auto note = [&first](const std::error_code& error) {
    if (!first) first = error;
  };
  fs::remove_all(root + "/upload", error);
  note(error);
  fs::create_directories(root + "/upload", error);
  note(error);

  const auto clean_folder = [&](const fs::path& folder) {
    const std::string begin = folder.filename();
    return for_each_entry(folder, [&](const fs::directory_entry& entry) {
      const fs::file_type type = type_of(entry);
      const bool is_named = begin.size() == 2 && names.contains(begin + entry.path().filename().string());
      if (is_named && type == fs::file_type::regular) return;
      std::error_code error;
      fs::remove_all(entry.path(), error);
      note(error);
      if (!error && type == fs::file_type::directory) {
        log::info(log_target, "Cleaned undesired dir {}", entry.path().string());
      }
    });
  };
  if (type_of(root + "/tracks") == fs::file_type::symlink) fs::remove(root + "/tracks", error);
  note(for_each_entry(root + "/tracks", [&](const fs::directory_entry& entry) {
    if (type_of(entry) == fs::file_type::directory) return note(clean_folder(entry.path()));
    std::error_code error;
    fs::remove(entry.path(), error);
    note(error);
    if (!error) log::info(log_target, "Removed undesired file {}", entry.path().string());
  }));
  return first;
}

void let_group_write(const std::string& folder) {
  std::error_code error;
  const fs::file_status status = fs::symlink_status(folder, error);
  if (status.type() != fs::file_type::directory) return;
  if ((status.permissions() & fs::perms::group_write) != fs::perms::none) return;
  const auto allow = [](const fs::path& path) {
    std::error_code error;
    if (type_of(path) != fs::file_type::symlink) {
      fs::permissions(path, fs::perms::group_write, fs::perm_options::add, error);
    }
    if (error) log::warn(log_target, "Could not let the group write {}: {}", path.string(), error.message());
  };
  auto entry = fs::recursive_directory_iterator(folder, error);
  for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) allow(entry->path());
  allow(folder);  // last: it tells that the rest is done
}

void remove_empty_folders(const std::string& root) {
  // Those that aren't empty stay.
  (void)for_each_entry(root + "/tracks", [](const fs::directory_entry& entry) { ::rmdir(entry.path().c_str()); });
  for (const char* folder : {"/tracks", "/upload", "/preload"}) ::rmdir((root + folder).c_str());
}

void remove_everything(const std::string& root) {
  for (const char* folder : {"/tracks", "/upload", "/preload", ""}) {
    std::error_code error;
    *folder ? fs::remove_all(root + folder, error) : fs::remove(root, error);
    if (error && error != std::errc::directory_not_empty && error != std::errc::no_such_file_or_directory) {
      log::warn(log_target, "Could not remove {}{}: {}", root, folder, error.message());
    }
  }
}

}  // namespace trackvault::storage
