// A creation's batch comes back as notifications, of which those about selections would each have the site file read
// again. The creation has just read it: where nothing there is to be adopted or forgotten, they can be passed over.
// Owned by the resource; only the holder of the turn calls it.
#pragma once

#include <deque>
#include <string>
#include <utility>

#include "zoa-edge-api/resource_impls/paging_source/db.h"

namespace zoa_edge_api::paging_source {

class Echoes {
 public:
  // Site and rows as the batch has left them.
  void expect(const Batch& batch, const AudioSite& site, const Rows& rows);
  // True once for each that is expected.
  bool take(PatchOperation op, std::string_view collection, std::string_view record);

 private:
  std::deque<std::pair<PatchOperation, std::string>> expected_;  // with their paths, oldest first
};

}  // namespace zoa_edge_api::paging_source
