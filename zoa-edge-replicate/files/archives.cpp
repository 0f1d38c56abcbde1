#include "zoa-edge-replicate/files/archives.h"

#include <algorithm>

namespace zoa_edge_replicate::files {

// A header has 100 bytes for the end of the path, 155 for what stands before a "/", and eleven octal digits for the
// size.
bool fits_ustar(std::string path, bool is_directory, std::uint64_t size) {
  if (is_directory && !path.ends_with('/')) path += '/';
  if (size >> 33) return false;
  if (path.size() <= 100) return true;
  const std::size_t slash = path.find('/', std::max<std::size_t>(path.size() - 101, 1));
  return slash <= 155 && slash + 1 < path.size();
}

}  // namespace zoa_edge_replicate::files
