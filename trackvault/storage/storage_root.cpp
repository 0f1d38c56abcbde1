#include "trackvault/storage/storage_root.h"

#include <algorithm>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>
#include <vector>

#include "audio_common/logging.h"
#include "base/file_descriptor.h"
#include "base/owned.h"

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

// Calls the function with the name and type of every entry of the folder, which it may remove. A folder that is missing
// has none; a link in its place is an error. The types are as the folder tells them: a look at each of ten thousand
// files takes a cold card a quarter of a minute. And std::filesystem's paths would cost more than the listing.
std::error_code for_each_entry(const std::string& folder, const auto& function) {
  base::FileDescriptor opened(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW));
  if (!opened) return errno == ENOENT ? std::error_code() : system_error();
  const base::Owned<DIR, ::closedir> entries(::fdopendir(opened.get()));
  if (!entries) return system_error();
  opened.release();
  for (;;) {
    errno = 0;
    const dirent* entry = ::readdir(entries.get());
    if (!entry) return system_error();  // none at the end
    const std::string_view name = entry->d_name;
    if (name == "." || name == "..") continue;
    function(name, entry->d_type == DT_REG   ? fs::file_type::regular
                   : entry->d_type == DT_DIR ? fs::file_type::directory
                                             : type_of(fs::path(folder) / name));  // not every file system tells
  }
}

}  // namespace

std::expected<std::uint64_t, std::error_code> free_space(const std::string& folder, const std::string& database) {
  struct statvfs status;
  if (::statvfs(folder.c_str(), &status) != 0) return std::unexpected(system_error());
  const std::uint64_t available = std::uint64_t(status.f_bavail) * status.f_frsize;
  struct stat place, file;
  const bool shares_disk =
      ::stat(folder.c_str(), &place) == 0 && ::stat(database.c_str(), &file) == 0 && place.st_dev == file.st_dev;
  const std::uint64_t kept = std::max<std::uint64_t>(always_free, shares_disk ? 2 * file.st_size : 0);
  return available > kept ? available - kept : 0;
}

bool is_stored_file_name(std::string_view name) {
  return name.size() == 40 && name.find_first_not_of("0123456789abcdef") == name.npos;
}

std::string track_file(std::string_view name) { return fmt::format("tracks/{}/{}", name.substr(0, 2), name.substr(2)); }

std::string track_file_path(const std::string& root, std::string_view name) { return root + "/" + track_file(name); }

bool has_track_file(const std::string& root, std::string_view name) {
  if (!is_stored_file_name(name)) return false;
  const fs::path file = track_file_path(root, name);
  return type_of(file) == fs::file_type::regular && type_of(file.parent_path()) == fs::file_type::directory &&
         type_of(file.parent_path().parent_path()) == fs::file_type::directory;
}

std::unordered_set<std::string> stored_file_names(const std::string& root) {
  std::unordered_set<std::string> names;
  const std::string tracks = root + "/tracks";
  (void)for_each_entry(tracks, [&](std::string_view begin, fs::file_type) {
    if (begin.size() != 2) return;
    (void)for_each_entry(fmt::format("{}/{}", tracks, begin), [&](std::string_view rest, fs::file_type type) {
      std::string name = std::string(begin).append(rest);
      if (type == fs::file_type::regular && is_stored_file_name(name)) names.insert(std::move(name));
    });
  });
  return names;
}

std::error_code make_folder(const std::string& path) {
  if (::mkdir(path.c_str(), 0777) == 0) return {};
  if (errno != EEXIST) return system_error();
  if (type_of(path) != fs::file_type::directory) return std::make_error_code(std::errc::not_a_directory);
  return {};
}

std::error_code sync_folder(const std::string& path) {
  const base::FileDescriptor folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW));
  if (!folder || ::fsync(folder.get()) != 0) return system_error();
  return {};
}

std::expected<std::set<std::string>, std::string> files_below(const std::string& root,
                                                              std::initializer_list<const char*> folders) {
  std::set<std::string> files;
  std::vector<std::string> unread;
  const auto note = [&](std::string name, fs::file_type type) {
    if (type == fs::file_type::regular) files.insert(std::move(name));
    // Of no type is what can't be looked at: reading it tells why.
    else if (type == fs::file_type::directory || type == fs::file_type::none)
      unread.push_back(std::move(name));
  };
  for (const char* name : folders) note(name, type_of(fs::path(root) / name));
  while (!unread.empty()) {
    const std::string folder = std::move(unread.back());
    unread.pop_back();
    const auto error = for_each_entry(root + "/" + folder, [&](std::string_view name, fs::file_type type) {
      note(fmt::format("{}/{}", folder, name), type);
    });
    if (error) return std::unexpected(fmt::format("{}: {}", folder, error.message()));
  }
  return files;
}

std::error_code remove_undesired_files(const std::string& root, const FileNames& names) {
  std::error_code first, error;
  const auto note = [&first](const std::error_code& error) {
    if (!first) first = error;
  };
  fs::remove_all(root + "/upload", error);
  note(error);
  fs::create_directories(root + "/upload", error);
  note(error);

  const std::string tracks = root + "/tracks";
  const auto remove = [&](const std::string& path) {
    fs::remove_all(path, error);
    note(error);
    return !error;
  };
  const auto clean_folder = [&](std::string_view begin) {
    const std::string folder = fmt::format("{}/{}", tracks, begin);
    std::string name(begin);
    return for_each_entry(folder, [&](std::string_view rest, fs::file_type type) {
      name.replace(begin.size(), name.npos, rest);
      if (type == fs::file_type::regular && begin.size() == 2 && names.contains(name)) return;
      const std::string path = fmt::format("{}/{}", folder, rest);
      if (remove(path) && type == fs::file_type::directory) log::info(log_target, "Cleaned undesired dir {}", path);
    });
  };
  if (type_of(tracks) == fs::file_type::symlink) remove(tracks);
  note(for_each_entry(tracks, [&](std::string_view name, fs::file_type type) {
    if (type == fs::file_type::directory) return note(clean_folder(name));
    const std::string path = fmt::format("{}/{}", tracks, name);
    if (remove(path)) log::info(log_target, "Removed undesired file {}", path);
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
  (void)for_each_entry(root + "/tracks", [&root](std::string_view name, fs::file_type) {
    ::rmdir(fmt::format("{}/tracks/{}", root, name).c_str());
  });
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
