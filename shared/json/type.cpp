#include "json/type.h"

#include <algorithm>
#include <numeric>
#include <vector>

namespace json {

void arrange(std::span<Field> fields) {
  std::vector<std::uint16_t> order(fields.size());
  std::iota(order.begin(), order.end(), std::uint16_t{0});
  std::ranges::sort(order, {}, [&](std::uint16_t i) { return fields[i].key; });
  for (std::size_t i = 0; i < fields.size(); ++i) fields[i].sorted = order[i];
}

}  // namespace json
