// A value kept as its JSON text, for whoever reads it later: its members keep their order, and faults found in it then
// have their place in that text.
#pragma once

#include <string>

namespace json {

struct Raw {
  std::string text = "null";

  bool operator==(const Raw&) const = default;
};

}  // namespace json
