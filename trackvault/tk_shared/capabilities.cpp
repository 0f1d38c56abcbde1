#include "trackvault/tk_shared/capabilities.h"

namespace trackvault::tk_shared {

std::expected<IdSet, std::string> read_id_set(std::map<std::string, NoMembers>&& wire) {
  IdSet set;
  for (const auto& [id, nothing] : wire) set.ids.insert(set.ids.end(), id);
  return set;
}

std::map<std::string, NoMembers> write_id_set(const IdSet& set) {
  std::map<std::string, NoMembers> wire;
  for (const std::string& id : set.ids) wire.emplace_hint(wire.end(), id, NoMembers());
  return wire;
}

}  // namespace trackvault::tk_shared
