// A signal, taken only from whoever owns a name at that moment. A plain match can't do that: sd-bus doesn't check a
// well-known sender on a signal that is addressed to this process, which any account may send.
// Owned by the thread that runs the bus; it ends with its owner, but not from inside its own handler.
#pragma once

#include <expected>
#include <functional>
#include <memory>
#include <string>

#include "sd_bus_support/handles.h"

namespace sd_bus_support {

struct Signal {
  const char *sender, *path, *interface, *member;  // without a path: from any object
};

class OwnerMatch {
 public:
  using Handler = std::move_only_function<void(sd_bus_message* signal)>;

  // Waits for the bus daemon's answers. The name needs no owner yet. Fails with a negative error number.
  static std::expected<std::unique_ptr<OwnerMatch>, int> add(sd_bus* bus, const Signal& signal, Handler handler);

  OwnerMatch(const OwnerMatch&) = delete;

  // Calls it whenever another process has taken the name's place, not when the name gets its first owner.
  void on_replaced(std::move_only_function<void()> handler) { replaced_ = std::move(handler); }

 private:
  OwnerMatch(std::string name, Handler handler) : name_(std::move(name)), handler_(std::move(handler)) {}
  int on_owner_changed(sd_bus_message* message);
  int on_signal(sd_bus_message* message);

  std::string name_;
  std::string owner_;  // its unique name; empty while there is none
  bool had_owner_ = false;
  Handler handler_;
  std::move_only_function<void()> replaced_;
  Slot owner_changes_, signals_;
};

}  // namespace sd_bus_support
