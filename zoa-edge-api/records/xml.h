// A small XML document as a tree of local names and texts, read with expat. Free of state.
#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <vector>

namespace zoa_edge_api::xml {

struct Element {
  std::string name;  // without its prefix
  std::string text;  // without the white space at its ends, but for what stood there as a reference or in CDATA
  bool nil = false;  // xsi:nil
  std::vector<Element> children;
};

// The root element. A prefix need not be bound. Refuses a DOCTYPE, and more than `deepest` elements inside each other.
std::expected<Element, std::string> read(std::string_view document, std::size_t deepest);

}  // namespace zoa_edge_api::xml
