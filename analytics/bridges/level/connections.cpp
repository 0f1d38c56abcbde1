#include "analytics/bridges/level/connections.h"

#include <algorithm>
#include <cstdio>
#include <tuple>

#include "base/owned.h"

namespace analytics::bridges {

void Connections::remove_device(const std::string& id) {
  std::erase_if(device_ids_, [&](const auto& device) { return device.second == id; });
}

void Connections::add(const Connection& connection) {
  if (std::ranges::count(connections_, connection) == 0) connections_.push_back(connection);
}

std::optional<std::string> Connections::device_id(const Connection& connection) const {
  const auto device = device_ids_.find(connection.device_path);
  return device != device_ids_.end() ? std::optional(device->second) : std::nullopt;
}

// Always from the full list: a second walk over the result would drop more.
std::vector<Connections::Connection> Connections::ordered() const {
  std::vector<Connection> list = connections_;
  std::ranges::sort(list, {}, [&](const Connection& connection) {
    const auto device = device_id(connection);
    return std::tuple(!device, device.value_or(connection.device_path), connection.id, !connection.is_input);
  });
  for (std::size_t i = 0; i + 1 < list.size(); ++i)
    if (list[i + 1].device_path == list[i].device_path && !list[i + 1].is_input) list.erase(list.begin() + i + 1);
  return list;
}

std::optional<std::string> Connections::source_id_at(int index) const {
  const std::vector<Connection> list = ordered();
  if (index < 0 || index >= std::ssize(list)) return {};
  const auto device = device_id(list[index]);
  if (!device) return {};
  return "AudioDevice" + *device + "Input" + list[index].id;
}

std::optional<int> Connections::index_of(const std::string& source_id) const {
  base::Allocated<char> device, id;
  if (std::sscanf(source_id.c_str(), "AudioDevice%m[0-9]Input%m[0-9]", base::out(device).address(),
                  base::out(id).address()) != 2)
    return {};
  for (int index = 0; const Connection& connection : ordered()) {
    if (connection.id == id.get() && device_id(connection) == device.get()) return index;
    ++index;
  }
  return {};
}

}  // namespace analytics::bridges
