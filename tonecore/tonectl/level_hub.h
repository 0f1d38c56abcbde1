// Keeps libtonecore informed of what the audio control service decides: connection types, gains, mutes and echo
// cancelling. It follows the inputs and outputs that there are at the start, and belongs to the daemon's thread.
#pragma once

#include <levelhub.h>
#include <list>

#include "base/owned.h"
#include "tonecore/tonectl/echo_cancelling.h"
#include "tonecore/tonectl/port_numbers.h"

namespace tonecore::tonectl {

class LevelHub {
 public:
  // Tells the current values at once. What fails is logged, and the DSP keeps what it has.
  void listen(sd_bus* bus, std::span<const DeviceSize> dsp_devices);

 private:
  struct Listener {
    void on_change(const lh_property* changed);

    da_port port;  // the DSP's
    base::Owned<lh_subscription, lh_free_subscription> subscription;
  };

  template <class Watched>
  void subscribe(sd_bus* bus, auto lh_subscribe, const Watched* watched, const da_port& port);

  base::Owned<lh_devices, lh_device_free_devices> devices_;
  std::list<Listener> listeners_;
  std::list<EchoCancelling> echo_cancelling_;
};

}  // namespace tonecore::tonectl
