// The plug-in that only copies. The host calls it from one thread at a time.
#pragma once

#include <algorithm>
#include <array>

#include "tonecore/plugins/suppress/ports.h"

namespace tonecore::suppress {

class Passthru {
 public:
  enum : unsigned long { first_output = 4, mode = 6, port_count };

  void connect_port(unsigned long index, LADSPA_Data* data) {
    if (index < ports_.size()) ports_[index] = data;
  }

  // Where inputs 2 and 3 are connected, they win.
  void run(unsigned long frames) {
    if (ports_[mode] && sign(*ports_[mode]) < 0) return;
    for (unsigned long input = 0; input < first_output; ++input) {
      LADSPA_Data *from = ports_[input], *to = ports_[first_output + input % 2];
      if (from && to && from != to) std::copy_n(from, frames, to);
    }
  }

 private:
  std::array<LADSPA_Data*, port_count> ports_{};
};

}  // namespace tonecore::suppress
