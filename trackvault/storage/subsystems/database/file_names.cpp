#include "trackvault/storage/subsystems/database/file_names.h"

namespace trackvault::storage::subsystems::database {

FileNames::FileNames(std::vector<std::string_view> names) : sorted_(std::move(names)) {
  std::size_t size = 0;
  for (const std::string_view name : sorted_) size += name.size();
  texts_ = std::make_unique_for_overwrite<char[]>(size);
  char* next = texts_.get();
  for (std::string_view& name : sorted_) {
    name = {next, name.copy(next, name.size())};
    next += name.size();
  }
  std::ranges::sort(sorted_);
}

}  // namespace trackvault::storage::subsystems::database
