// The audio routing service, and this daemon's ownership of its configuration. Every call waits for its answer and
// logs its failure.
#pragma once

#include <systemd/sd-bus.h>

#include "castwarden/model/configuration.h"

namespace castwarden {

inline constexpr const char* mixdesk_service = "com.dizo.MixDesk";

class MixDeskHandler {
 public:
  // An ownership that the service still records for this daemon counts as held.
  explicit MixDeskHandler(sd_bus* bus);
  MixDeskHandler(const MixDeskHandler&) = delete;
  ~MixDeskHandler();  // gives it back

  bool owns() const { return owns_; }
  bool owned_by_another();
  bool take_ownership();
  bool release_ownership();

  bool set_netrecv(const Configuration& configuration);
  std::optional<std::string> receive_status();

  std::optional<std::vector<std::string>> netsend_ids();
  // Replaces the whole send configuration, of which these are the streams.
  void set_netsend(const Configuration& configuration, std::span<const std::string> stream_ids);

 private:
  std::string owner();  // empty where there is none, or none could be read

  sd_bus* bus_;
  bool owns_;
};

}  // namespace castwarden
