#include "cuecaster/model/name_set.h"

namespace cuecaster::model {

std::expected<NameSet, std::string> read_name_set(NameSetWire&& wire) {
  NameSet names;
  for (auto& [name, value] : wire) names.insert(names.end(), name);
  return names;
}

NameSetWire write_name_set(const NameSet& names) {
  NameSetWire wire;
  for (const std::string& name : names) wire.emplace_hint(wire.end(), name, json::Object());
  return wire;
}

}  // namespace cuecaster::model
