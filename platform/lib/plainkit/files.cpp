#include "base/files.h"

#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <set>
#include <sys/stat.h>

#include "base/file_descriptor.h"
#include "base/owned.h"
#include "plainkit.h"

bool pk_create_directory(const char* path, mode_t mode) try {
  if (::mkdir(path, mode) == 0) {
    // Or a power cut could take it away with the files that were written into it.
    const base::FileDescriptor parent(::open((std::string(path) + "/..").c_str(), O_RDONLY | O_CLOEXEC));
    if (parent) ::fsync(parent.get());
  }
  struct stat status;
  return ::stat(path, &status) == 0 && S_ISDIR(status.st_mode);
} catch (const std::bad_alloc&) {
  return false;
}

bool pk_write_file_with_sync(const char* path, const void* data, size_t length, mode_t mode) try {
  return base::replace_file(path, {static_cast<const char*>(data), length}, base::FileMode{mode}).has_value();
} catch (const std::bad_alloc&) {
  return false;
}

bool pk_get_files_in_folder(const char* directory, const char* suffix, pk_list** names) try {
  const base::Owned<DIR, ::closedir> folder(::opendir(directory));
  base::Owned<pk_list, pk_list_free> list(pk_list_new());
  if (!folder || !list) return false;
  std::set<std::string> sorted;
  while (const dirent* entry = ::readdir(folder.get())) {
    if (std::string_view(entry->d_name).ends_with(suffix)) sorted.insert(entry->d_name);
  }
  pk_list_register_destroy_value_func(list.get(), std::free);
  for (const std::string& name : sorted) {
    base::Allocated<char> copy(::strdup(name.c_str()));
    if (!copy || !pk_list_add(list.get(), copy.get())) return false;
    copy.release();
  }
  *names = list.release();
  return true;
} catch (const std::bad_alloc&) {
  return false;
}
