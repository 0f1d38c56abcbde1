#include <gtest/gtest.h>

#include "zoa-edge-api/api_clients/rpc/sip/sip_options.h"

namespace zoa_edge_api::sip {
namespace {

TEST(SipOptions, AreReadBackAsTheyWereGiven) {
  const auto given = json::read<SipConfigurationUpdateProperties>(
      R"({"incomingCallTimeout":1,"sipPort":2,"sipsPort":3,"iceEnabled":true,"turnEnabled":false,"stunEnabled":true,
          "turnServers":[{"server":"t","username":"u","password":"p"}],"stunServers":["s"],"rtpStartPort":4,
          "dtmfPayloadType":255,"maxCallDuration":4294967295,"disableContactRewrite":true,"disableViaRewrite":false,
          "disableTcpSwitch":true,"registrationInterval":5,"audioDirection":"sendOnly"})");
  SipConfiguration configuration{.turn_enabled = true, .attributes = {{"Theirs", "x"}, {"DisableTCPSwitch", "false"}}};
  sip_options_to_attributes(configuration, given.value());
  EXPECT_EQ(configuration.attributes.size(), 8u);
  EXPECT_EQ(configuration.attributes[1], (Attribute{"DisableTCPSwitch", "true"}));
  EXPECT_EQ(configuration.turn_servers.at(0).password, "p");

  const json::Value asked = json::value(*given), shown = json::value(read_sip_options(configuration).value());
  for (const auto& [key, value] : *asked.object()) EXPECT_EQ(*shown.find(key), value) << key;
}

TEST(SipOptions, AnAttributeThatDoesNotReadIsNamed) {
  for (const Attribute& attribute : {Attribute{"AudioDirection", "sendRecv"},
                                     {"DisableViaRewrite", "yes"},
                                     {"TelephoneEventPayloadType", "256"},
                                     {"MaxCallDuration", "1s"},
                                     {"RegistrationInterval", ""}}) {
    const auto options = read_sip_options({.attributes = {attribute}});
    ASSERT_FALSE(options) << attribute.name;
    EXPECT_TRUE(options.error().message.ends_with(attribute.name + " attribute value in SIP configuration"));
  }
}

}  // namespace
}  // namespace zoa_edge_api::sip
