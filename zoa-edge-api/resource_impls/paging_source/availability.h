// Which device can carry which kind of paging source. Computes only.
#pragma once

#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "zoa-edge-api/resource_impls/paging_source/db.h"

namespace zoa_edge_api::paging_source {

// Indexes the rows once, for any number of questions. Site and rows must outlive it, unchanged.
class Availabilities {
 public:
  Availabilities(const AudioSite& site, const Rows& rows);

  // Whether one more of that kind may come; a Conflict says why not.
  Result<> check_device_availability(PagingSourceType type, const Uuid& device) const;
  PagingSourceAvailability build_availability(const Device& device) const;
  std::optional<PagingSourceAvailability> build_availability(const Uuid& device) const;  // none: not in the site
  std::vector<PagingSourceAvailability> of_all_devices() const;

  // The device for "auto": of the destinations if one of them is free, and one that has little else to do.
  Result<Uuid> select_intermediary_device(PagingSourceType type, const Destinations& destinations) const;

 private:
  enum class Obstacle : std::uint8_t { none, other_paging_source, line_in_in_use, no_line_in };
  Obstacle obstacle(PagingSourceType type, const Uuid& device) const;
  std::span<const Row* const> rows_of(const Uuid& device) const;
  bool carries(const Uuid& device, std::string_view site_source_type) const;
  bool is_leader(const Uuid& device) const;
  int rank(const Device& device, PagingSourceType type) const;

  const AudioSite& site_;
  mutable std::optional<RecordsInUse> in_use_;  // once it is asked
  std::unordered_map<Uuid, std::vector<const Row*>> rows_by_device_;
};

}  // namespace zoa_edge_api::paging_source
