#include "recorder/takebox_av/encryption/boxes.h"

#include <string>

namespace recorder {

std::vector<Box> boxes_in(std::span<std::uint8_t> bytes) {
  constexpr std::size_t header = 8;
  std::vector<Box> boxes;
  while (!bytes.empty()) {
    const Fields rest(bytes);
    const Fields box(rest.part(0, rest.get(0)));  // a fragment stays below 2 GiB, so no size has 64 bits
    const auto type = box.part(4, 4);
    boxes.push_back({{reinterpret_cast<const char*>(type.data()), type.size()}, box.from(0), Fields(box.from(header))});
    bytes = bytes.subspan(box.size());
  }
  return boxes;
}

Box box_in(std::span<std::uint8_t> bytes, std::string_view type) {
  for (const Box& box : boxes_in(bytes)) {
    if (box.type == type) return box;
  }
  throw UnfitBox("a box is missing: " + std::string(type));
}

}  // namespace recorder
