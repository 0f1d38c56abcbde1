#include <gtest/gtest.h>

#include "tonecore/common/messages.h"
#include "tonecore/tonectl/port_numbers.h"

namespace tonecore::tonectl {
namespace {

TEST(PortNumbers, CountThroughTheDevicesInEachDirection) {
  constexpr DeviceSize devices[]{{.outputs = 0, .inputs = 2}, {.outputs = 1, .inputs = 2}};
  const auto resolved = [&](const da_port& hub_port) {
    const auto port = resolve(hub_port, devices);
    return on(port ? &*port : nullptr);
  };
  EXPECT_EQ(resolved(da_port_device_input(5, 1)), " (device: '0', input: '1')");
  EXPECT_EQ(resolved(da_port_device_input_channel(0, 3, 0)), " (device: '1', input: '1', channel: '0' ('left'))");
  EXPECT_EQ(resolved(da_port_device_output(0, 0)), " (device: '1', output: '0')");
  EXPECT_EQ(resolved(da_port_device_input(0, 4)), "");
}

}  // namespace
}  // namespace tonecore::tonectl
