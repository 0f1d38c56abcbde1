// The audio control service's devices and connections, and the order in which the audio host counts them: a host
// device's index is a position in it. Knows no bus.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace analytics::bridges {

class Connections {
 public:
  struct Connection {
    std::string id, device_path;
    bool is_input;
    bool operator==(const Connection&) const = default;
  };

  // Adding what is known changes nothing.
  void add_device(const std::string& path, const std::string& id) { device_ids_[path] = id; }
  void remove_device(const std::string& id);
  void add(const Connection& connection);
  void remove(const Connection& connection) { std::erase(connections_, connection); }

  // Between an index and an analytics source's id, "AudioDevice<device's id>Input<connection's id>".
  std::optional<std::string> source_id_at(int index) const;
  std::optional<int> index_of(const std::string& source_id) const;

 private:
  std::optional<std::string> device_id(const Connection& connection) const;
  std::vector<Connection> ordered() const;

  std::map<std::string, std::string> device_ids_;  // by path
  std::vector<Connection> connections_;
};

}  // namespace analytics::bridges
