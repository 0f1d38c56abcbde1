#include <cmath>
#include <da_range.h>
#include <gtest/gtest.h>

#include "tonecore/common/messages.h"

namespace tonecore {
namespace {

TEST(Port, TellsWhatItIsAndWalksUpToItsDevice) {
  const da_port_props props{DA_CONNECTION_SPEAKER, DA_SIGNALING_BALANCED};
  da_port port = da_port_device_output_channel_props(1, 2, 1, &props);
  EXPECT_EQ(on(&port),
            " (device: '1', output: '2', channel: '1' ('right'), connection: 'speaker', signaling: 'balanced')");
  ASSERT_TRUE(da_port_level_up(&port, &port));
  EXPECT_EQ(on(&port), " (device: '1', output: '2')");
  ASSERT_TRUE(da_port_level_up(&port, &port));
  EXPECT_EQ(on(&port), " (device: '1')");
  EXPECT_FALSE(da_port_level_up(&port, &port));
  EXPECT_EQ(on(nullptr), "");
}

TEST(Port, MembersCountOnlyBelowWhatTheyNeed) {
  const std::pair<da_port, std::string> cases[]{{da_port_base(), "5"},
                                                {da_port_device_direction(0, 2, 0), "5"},
                                                {da_port_device_output(-1, 3), ""},
                                                {{0, 0, 0, -1, 8, 2}, "0124"},
                                                {{0, -1, -1, 1, 0, 0}, "0"},
                                                {{0, -1, 0, 5, 7, 1}, "023467"}};
  for (const auto& [port, expected] : cases) {
    std::string states;
    for (int state = 0; state < 10; ++state) states += da_port_has_state(&port, state) ? std::to_string(state) : "";
    EXPECT_EQ(states, expected) << on(&port);
  }
}

TEST(Range, IncludesItsEndsAndRefusesTheOtherForm) {
  const da_int_range hertz = da_range_int_with_step(20, 5, 20000);
  EXPECT_TRUE(da_range_int_is_included(&hertz, 20) && da_range_int_is_included(&hertz, 20000));
  EXPECT_FALSE(da_range_int_is_included(&hertz, 19) || da_range_int_is_included(&hertz, 20001));
  EXPECT_EQ(da_range_int_get_step(&hertz), 5);
  EXPECT_EQ(da_range_double_get_max(&hertz), 0);
  const da_double_range gains = da_range_double(-1, 1);
  EXPECT_FALSE(da_range_double_is_included(&gains, NAN));
}

TEST(Names, GapsAndEdgesHaveNone) {
  for (const char* name : {da_strerror(11), da_strerror(-1), da_strapi(24), da_strapi_key(-1), da_strchannel(2),
                           da_strpoe_class(5), da_strproperty_type(DA_PROPERTY_POE_CLASS), da_strvalue_type(0)}) {
    EXPECT_EQ(name, nullptr);
  }
  int value = -7;
  EXPECT_EQ(da_string_to_poe_class("5", &value), DA_ERROR_NOT_FOUND);
  EXPECT_EQ(da_string_to_duplex_mode(nullptr, &value), DA_ERROR_INVALID_ARGUMENT);
  EXPECT_EQ(value, -7);
  EXPECT_EQ(da_string_to_poe_class("6", &value), DA_OK);
  EXPECT_EQ(value, 6);
}

}  // namespace
}  // namespace tonecore
