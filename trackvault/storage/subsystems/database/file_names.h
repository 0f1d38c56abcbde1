// A set of stored files' names, made once and then only asked. All texts lie in one piece of memory: ten thousand nodes
// and strings would take twice as much, and longer to make than the folders take to list. Any thread may read it.
#pragma once

#include <algorithm>
#include <memory>
#include <string_view>
#include <vector>

namespace trackvault::storage::subsystems::database {

class FileNames {
 public:
  explicit FileNames(std::vector<std::string_view> names);  // copies the texts

  bool contains(std::string_view name) const { return std::ranges::binary_search(sorted_, name); }
  auto begin() const { return sorted_.begin(); }
  auto end() const { return sorted_.end(); }

 private:
  std::unique_ptr<char[]> texts_;
  std::vector<std::string_view> sorted_;
};

}  // namespace trackvault::storage::subsystems::database
