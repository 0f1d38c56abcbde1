#include "sd_bus_support/owner_match.h"

#include <csignal>
#include <gtest/gtest.h>

#include "base/at_end.h"
#include "base/tests/support.h"

namespace sd_bus_support {
namespace {

Bus join(const std::string& address) {
  Bus bus;
  sd_bus_new(base::out(bus));
  sd_bus_set_address(bus.get(), address.c_str());
  sd_bus_set_bus_client(bus.get(), true);
  EXPECT_GE(sd_bus_start(bus.get()), 0);
  return bus;
}

// When the daemon has answered, it has passed on all that this peer sent, and sent it all that came for it.
void settle(const Bus& bus) {
  sd_bus_call_method(bus.get(), "org.freedesktop.DBus", "/", "org.freedesktop.DBus", "GetId", nullptr, nullptr, "");
  while (sd_bus_process(bus.get(), nullptr) > 0) {
  }
}

TEST(OwnerMatch, HearsWhoeverOwnsTheNameAndNobodyElse) {
  const base::TemporaryDirectory folder;
  const std::string address = "unix:path=" + folder / "bus";
  ASSERT_EQ(
      std::system(("dbus-daemon --session --fork --print-pid --address=" + address + " > " + folder / "pid").c_str()),
      0);
  // Killed: one that ends in order would remove its socket while the folder is being removed.
  const base::AtEnd end([&] { ::kill(std::stoi(base::read_text(folder / "pid")), SIGKILL); });
  const Bus listener = join(address), first = join(address), second = join(address);
  sd_bus_request_name(listener.get(), "test.Listener", 0);
  sd_bus_request_name(first.get(), "test.Service", 0);

  std::string heard;
  const auto match =
      OwnerMatch::add(listener.get(), {"test.Service", nullptr, "test.Service", "Said"}, [&](auto signal) {
        const char* word;
        if (sd_bus_message_read(signal, "s", &word) > 0) heard += word;
      });
  ASSERT_TRUE(match);
  const auto say = [](const Bus& bus, const char* word) {
    Message signal;
    sd_bus_message_new_signal(bus.get(), base::out(signal), "/", "test.Service", "Said");
    sd_bus_message_set_destination(signal.get(), "test.Listener");
    sd_bus_message_append(signal.get(), "s", word);
    sd_bus_send(bus.get(), signal.get(), nullptr);
    settle(bus);
  };
  say(first, "1");
  say(second, "forged");
  sd_bus_release_name(first.get(), "test.Service");
  say(first, "late");
  sd_bus_request_name(second.get(), "test.Service", 0);
  say(second, "2");
  settle(listener);
  EXPECT_EQ(heard, "12");
}

}  // namespace
}  // namespace sd_bus_support
