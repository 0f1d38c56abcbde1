// A bus of the test's own, with peers that belong to the test's thread.
#pragma once

#include <csignal>

#include "base/tests/support.h"
#include "sd_bus_support/handles.h"

namespace sd_bus_support {

class PrivateBus {
 public:
  PrivateBus() {
    const std::string command = "dbus-daemon --session --fork --print-pid --address=" + address() + " > ";
    EXPECT_EQ(std::system((command + folder_ / "pid").c_str()), 0);
  }
  // Killed: one that ends in order would remove its socket while the folder is being removed.
  ~PrivateBus() { ::kill(std::stoi(base::read_text(folder_ / "pid")), SIGKILL); }

  std::string address() const { return "unix:path=" + folder_ / "bus"; }

  Bus join() const {
    Bus bus;
    sd_bus_new(base::out(bus));
    sd_bus_set_address(bus.get(), address().c_str());
    sd_bus_set_bus_client(bus.get(), true);
    EXPECT_GE(sd_bus_start(bus.get()), 0);
    return bus;
  }

 private:
  base::TemporaryDirectory folder_;
};

// When the daemon has answered, it has passed on all that this peer sent, and sent it all that came for it.
inline void settle(const Bus& bus) {
  sd_bus_call_method(bus.get(), "org.freedesktop.DBus", "/", "org.freedesktop.DBus", "GetId", nullptr, nullptr, "");
  while (sd_bus_process(bus.get(), nullptr) > 0) {
  }
}

// A call whose answer comes while its bus is settled.
struct Call {
  template <class... Arguments>
  Call(const Bus& bus, const char* service, const char* path, const char* interface, const char* member,
       const char* types, Arguments... arguments) {
    EXPECT_GE(sd_bus_call_method_async(bus.get(), base::out(slot), service, path, interface, member,
                                       message_handler<&Call::on_reply>, this, types, arguments...),
              0);
  }
  Call(const Call&) = delete;

  // Of the error, if it is one.
  std::string message() const {
    const sd_bus_error* const error = reply ? sd_bus_message_get_error(reply.get()) : nullptr;
    return error ? error->message : "";
  }
  int on_reply(sd_bus_message* answer) {
    reply.reset(sd_bus_message_ref(answer));
    return 1;
  }

  Message reply;
  Slot slot;
};

}  // namespace sd_bus_support
