#include "sd_bus_support/system_bus.h"
#include "sd_bus_support/tests/private_bus.h"

namespace sd_bus_support {
namespace {

TEST(SystemBus, TakesNoDescriptors) {
  const PrivateBus daemon;
  ::setenv("DBUS_SYSTEM_BUS_ADDRESS", daemon.address().c_str(), true);
  Bus bus;
  ASSERT_GE(open_system_bus(base::out(bus)), 0);
  settle(bus);
  EXPECT_EQ(sd_bus_can_send(bus.get(), SD_BUS_TYPE_UNIX_FD), 0);
  EXPECT_GT(sd_bus_can_send(daemon.join().get(), SD_BUS_TYPE_UNIX_FD), 0);
}

}  // namespace
}  // namespace sd_bus_support
