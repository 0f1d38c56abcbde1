// One object on the bus for each port, with an interface for each API that the port supports. It is built once, at the
// start, and belongs to the daemon's thread.
#pragma once

#include <deque>
#include <vector>

#include "sd_bus_support/handles.h"
#include "tonecore/tonectl/interfaces.h"
#include "tonecore/tonectl/port_numbers.h"

namespace tonecore::tonectl {

inline constexpr const char* bus_name = "com.dizo.tonectl";

class ObjectTree {
 public:
  // Asking what the ports can do is what loads the backends and applies the stored settings.
  bool publish(sd_bus* bus);
  const std::vector<DeviceSize>& devices() const { return devices_; }

  // What a method's callback is given.
  struct Endpoint {
    Context context;
    const Interface& interface;
  };

 private:
  const da_capabilities* handshake(const da_port& port);
  bool publish_device(const da_port& port, const std::string& path);
  bool publish_io(const da_port& port, const std::string& path);
  const da_capabilities* publish_port(const da_port& port, const std::string& path);
  bool add_interfaces(const da_port& port, const da_capabilities& capabilities, const std::string& path);

  sd_bus* bus_ = nullptr;
  std::vector<DeviceSize> devices_;
  std::deque<da_capabilities> capabilities_;
  std::deque<Endpoint> endpoints_;
  std::vector<sd_bus_support::Slot> methods_;
};

}  // namespace tonecore::tonectl
