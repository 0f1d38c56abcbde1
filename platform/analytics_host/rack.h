// The configured plug-ins on one source, all on one thread. It prints a line of JSON whenever an event's data change,
// and whenever a plug-in has got new parameters.
#pragma once

#include <set>

#include "platform/analytics_host/instance.h"

namespace platform::analytics_host {

class Rack {
 public:
  // {"source", "input", "plugins": [{"kind", "rate", "properties", "config", "params"}]}. A plug-in that doesn't start
  // is left out, with a line on standard error.
  explicit Rack(json_t* configuration);

  std::set<unsigned> rates() const;
  // A buffer of mono floats, for the plug-ins of its rate.
  void feed(unsigned rate, spa_buffer* buffer);
  void feed(unsigned rate, std::span<const float> samples);
  // {plug-in's name: {key: value}}
  void set_params(json_t* by_plugin);

 private:
  struct Slot {
    std::unique_ptr<Instance> instance;
    unsigned rate;
    std::uint64_t frames = 0;
    Json given = jansson_support::object();  // the parameters so far
  };

  void feed(unsigned rate, auto sound, std::size_t frames);
  static void set_params(Slot& slot, json_t* values);
  static void print_changes(Slot& slot);

  std::vector<Slot> slots_;
};

}  // namespace platform::analytics_host
