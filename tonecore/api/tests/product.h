// A product with the shipped defaults and the stand-in for its sound chip.
#pragma once

#include <da_init.h>
#include <gmock/gmock.h>
#include <sstream>
#include <tonecore.h>

#include "tonecore/common/lists.h"
#include "tonecore/common/tests/device.h"

namespace tonecore {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

struct Product : testing::Test {
  Product() {
    // The library turns to the bus once; after that the tests have their way.
    std::size_t devices = 0;
    init_get_number_of_devices(&devices);
    conf_set_hwid_read_type(CONF_HWID_FROM_ROMTAG);
    describe("");
  }
  ~Product() override { da_free(); }

  // `more`: further members of the product's description, each after a comma.
  static void describe(const std::string& more) {
    da_free();
    put(product_files + ".json", R"({"backends": [{"lib": "sim", "device": "/run"}])" + more + "}");
  }
  // As after a restart, with what the chip was told meanwhile.
  void start() {
    da_free();
    told("");
    da_capabilities capabilities{.api_version = DA_API_VERSION};
    ASSERT_EQ(da_api_handshake(&device, &capabilities), DA_OK);
  }
  // The chip's lines since the last look that begin like this, without that beginning.
  static std::vector<std::string> told(const std::string& start) {
    std::vector<std::string> lines;
    std::istringstream all(base::read_text("/run/told"));
    for (std::string line; std::getline(all, line);) {
      if (line.starts_with(start)) lines.push_back(line.substr(start.size()));
    }
    std::filesystem::remove("/run/told");
    return lines;
  }
  static void refuse(const std::string& lines) { put("/run/refuse", lines); }

  PrivateRoot root{{SHIPPED, "usr/share/tonecore"},
                   {SIM, "lib/libtonecore_sim.so.0.0"},
                   {PROBE, "lib/libtonecore_a.so.0.0"},
                   {PROBE, "lib/libtonecore_b.so.0.0"}};
  const da_port device = da_port_device(0), output = da_port_device_output(0, 1),
                channel = da_port_device_output_channel(0, 1, 0), input = da_port_device_input(0, 0);
};

}  // namespace tonecore
