#include "zoa-edge-api/records/site_values.h"

#include <algorithm>

namespace zoa_edge_api {

std::vector<Uuid> collect_record_ids(std::span<const Reference> references) {
  std::vector<Uuid> ids(references.size());
  std::ranges::transform(references, ids.begin(), &Reference::id);
  return ids;
}

bool refers_to(std::span<const Reference> references, const Uuid& id) {
  return std::ranges::find(references, id, &Reference::id) != references.end();
}

}  // namespace zoa_edge_api
