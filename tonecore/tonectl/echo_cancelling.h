// "EchoCancellingEnabled" of one of LevelHub's inputs, applied as the AEC setting of its port.
// It belongs to the daemon's thread.
#pragma once

#include <da_port.h>
#include <memory>
#include <string>

#include "sd_bus_support/owner_match.h"

namespace tonecore::tonectl {

class EchoCancelling {
 public:
  // Follows the changes from now on. `input` is LevelHub's port, `port` the DSP's.
  EchoCancelling(sd_bus* bus, const da_port& input, const da_port& port);
  EchoCancelling(const EchoCancelling&) = delete;

  // Where the port supports AEC.
  bool apply_current() const;

 private:
  bool apply_changes(sd_bus_message* signal) const;
  bool apply_value(sd_bus_message* message) const;

  sd_bus* const bus_;
  const std::string path_;
  const da_port port_;
  std::unique_ptr<sd_bus_support::OwnerMatch> changes_;
};

}  // namespace tonecore::tonectl
