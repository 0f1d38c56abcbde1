// The event "SourceState" of every source, through the device's event library.
#pragma once

#include <atomic>
#include <eventpost.h>
#include <map>

#include "base/owned.h"
#include "castwarden/model/configuration.h"

namespace castwarden {

class EventServer {
 public:
  EventServer();
  ~EventServer();

  // Afterwards each public id has exactly one declaration.
  void follow(std::span<const SourceConfig> sources);
  void send(const std::string& id, SourceState state);

 private:
  struct EventMap {
    unsigned declaration = 0;
    std::atomic<bool> complete = false;
    void on_complete(unsigned) { complete = true; }
  };

  void add_source(const std::string& id);

  base::Owned<EventProducer, event_producer_free> producer_;
  std::map<std::string, EventMap> entries_;  // the library keeps their addresses
};

}  // namespace castwarden
