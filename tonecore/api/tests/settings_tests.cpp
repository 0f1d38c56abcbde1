#include <da_settings.h>

#include "tonecore/api/apis.h"
#include "tonecore/api/setting.h"
#include "tonecore/api/tests/product.h"

extern "C" da_error set_all_without_an_interface(const da_port* output);

namespace tonecore {
namespace {

using Settings = Product;

double gain_of(const da_port& port) {
  double gain = 99;
  da_get_noise_ref_1(&port, &gain);
  return gain;
}

da_error notify_poe_class(int poe_class) {
  const da_property_notification notification{DA_PROPERTY_POE_CLASS, DA_VALUE_INT, {.integer = poe_class}};
  return da_notify_property_change(nullptr, &notification);
}

TEST_F(Settings, TheFirstCallAppliesTheDevicesSettingsAndStoresNoDefaults) {
  put(user_files + "_d0.json", R"({"api_1_noise_ref": -4})");
  put(user_files + "_d0i0c1.json", R"({"api_1_noise_ref": {"gain": -5}})");
  const std::string log = logged_by([&] { EXPECT_EQ(da_set_nc_1(&channel, true), DA_OK); });
  EXPECT_THAT(told("set_noise_ref "), ElementsAre("d0 0", "d0 -4", "d0i0c1 -5"));
  EXPECT_THAT(log, testing::Not(testing::AnyOf(HasSubstr("Failed"), HasSubstr("No default"), HasSubstr("'0.00' dB"))));
  EXPECT_THAT(log, HasSubstr("Setting noise reference to '-4.00' dB (device: '0')"));
  EXPECT_EQ(stored(user_files + "_d0.json"), R"({"api_1_noise_ref":-4})");
  EXPECT_EQ(stored(user_files + "_d0o1c0.json"), R"({"api_1_noise_cancelling":{"enabled":true}})");
}

TEST_F(Settings, AValueReplacesThoseBelowItAndIsInherited) {
  ASSERT_EQ(da_set_noise_ref_1(&channel, -1), DA_OK);
  ASSERT_EQ(da_set_noise_ref_1(&input, -2), DA_OK);
  ASSERT_EQ(da_set_noise_ref_1(&output, -3), DA_OK);
  EXPECT_THAT((std::array{gain_of(device), gain_of(input), gain_of(channel)}), ElementsAre(0, -2, -3));
  ASSERT_EQ(da_set_noise_ref_1(&device, 20), DA_OK);
  start();
  EXPECT_THAT(told("set_noise_ref "), ElementsAre("d0 0", "d0 20"));
  EXPECT_THAT((std::array{gain_of(input), gain_of(channel)}), ElementsAre(20, 20));
}

TEST_F(Settings, WhatIsRefusedIsNotStored) {
  start();
  refuse("set_noise_ref d0 -7");
  told("");
  const da_port beyond = da_port_device(1), third = da_port_device_output(0, 2);
  const std::int32_t twice[]{0, 0}, too_high[]{2};
  const double gains[]{0, 0};
  const bool flags[3]{};
  const crossover_channel late[]{{}, {.delay = 5001}};
  const std::pair<da_error, da_error> cases[]{
      {da_set_noise_ref_1(&device, -7), DA_ERROR_INTERNAL},
      {da_set_noise_ref_1(&device, 20.01), DA_ERROR_NOT_SUPPORTED},
      {da_set_amp_gain_1(&device, NAN), DA_ERROR_NOT_SUPPORTED},
      {da_set_nc_1(&beyond, true), DA_ERROR_NO_SUCH_PORT},
      {da_set_nc_1(&third, true), DA_ERROR_NOT_SUPPORTED},
      {da_set_nc_1(nullptr, true), DA_ERROR_INVALID_ARGUMENT},
      {da_set_aec_1(&input, DA_UNSET, true), DA_ERROR_NOT_SUPPORTED},
      {da_set_supp_freq_range_1(&device, 500, 100), DA_ERROR_INVALID_ARGUMENT},
      {da_set_mixer_mode_1(&device, twice, nullptr, 1), DA_ERROR_INVALID_ARGUMENT},
      {da_set_mixer_mode_1(&device, twice, gains, 2), DA_ERROR_INVALID_ARGUMENT},
      {da_set_mixer_mode_1(&device, too_high, gains, 1), DA_ERROR_NOT_SUPPORTED},
      {da_set_speaker_ref_1(nullptr, flags, 2), DA_ERROR_NO_PORT_SPECIFIED},
      {da_set_speaker_ref_1(&device, flags, 3), DA_ERROR_NOT_SUPPORTED},
      {da_set_xo_1(&output, late, 1), DA_ERROR_INVALID_ARGUMENT},
      {da_set_xo_1(&output, late, 2), DA_ERROR_INVALID_ARGUMENT},
      {da_set_bypass_mode_1(&device, true, 1), DA_ERROR_INVALID_ARGUMENT},
      {da_set_connection_mode_1(&device, 3), DA_ERROR_INVALID_ARGUMENT},
      {notify_poe_class(5), DA_ERROR_INVALID_ARGUMENT},
      {da_api_reset(&device, DA_API_COUNT), DA_ERROR_NOT_SUPPORTED},
      {da_api_reset(&device, -2), DA_ERROR_INVALID_ARGUMENT},
      {da_api_reset(&device, DA_API_ALL), DA_OK},
  };
  for (const auto& each : cases) EXPECT_EQ(each.first, each.second) << "case " << &each - cases;
  EXPECT_THAT(told(""), IsEmpty());
  EXPECT_TRUE(std::filesystem::is_empty("/etc/vereviz/tonecore/conf/hwid"));
}

TEST_F(Settings, AfterAResetTheBackendHasWhatThePortInherits) {
  da_set_noise_ref_1(&device, -1);
  da_set_noise_ref_1(&output, -2);
  da_set_noise_ref_1(&channel, -3);
  told("");
  EXPECT_EQ(da_api_reset(&output, DA_API_NOISE_REFERENCE), DA_OK);
  EXPECT_THAT(told(""), ElementsAre("set_noise_ref d0o1 -1"));
  EXPECT_EQ(gain_of(channel), -1);
  EXPECT_EQ(stored(user_files + "_d0o1.json"), "");
}

TEST_F(Settings, AResetThatIsRefusedOnAnyPortLeavesTheSettingsAndCanBeRepeated) {
  put(product_files + "_d0o1.json", R"({"api_1_noise_ref": -3})");
  start();
  for (const da_api api : {DA_API_NOISE_REFERENCE, DA_API_ALL}) {
    for (const char* refused : {"set_noise_ref", "set_noise_ref d0o1"}) {
      da_set_noise_ref_1(&device, 5);
      da_set_noise_ref_1(&input, 4);
      refuse(refused);
      EXPECT_EQ(da_api_reset(&device, api), DA_ERROR_INTERNAL) << refused;
      EXPECT_THAT((std::array{gain_of(device), gain_of(input)}), ElementsAre(5, 4));
      const auto lines = told("set_noise_ref ");
      EXPECT_THAT(std::vector(lines.end() - 2, lines.end()), ElementsAre("d0 5", "d0i0 4")) << refused;
      refuse("");
      EXPECT_EQ(da_api_reset(&device, api), DA_OK);
      EXPECT_THAT(told(""), ElementsAre("set_noise_ref d0 0", "set_noise_ref d0o1 -3"));
      EXPECT_EQ(gain_of(input), 0);
    }
  }
}

TEST_F(Settings, AUsersValueThatFailsGivesWayToTheDefaultAndStays) {
  describe(R"(, "api_1_noise_ref": -9)");
  put(user_files + "_d0.json", R"({"api_1_noise_ref":500,"api_1_noise_cancelling":"on"})");
  const std::string log = logged_by([&] { start(); });
  EXPECT_THAT(told("set_noise_ref "), ElementsAre("d0 0", "d0 -9"));
  EXPECT_THAT(log, HasSubstr("Applying the default configuration for 'NoiseCancelling' instead"));
  EXPECT_EQ(gain_of(device), 500);
}

TEST_F(Settings, ThePoeClassReachesEveryAmplifierAndItsOffsetIsNotStored) {
  describe(R"(, "api_1_amp_gain": {"gain": 0, "poe_offsets": {"4": -6, "3": "mute"}})");
  start();
  told("");
  da_set_amp_gain_1(&device, 1);
  da_set_amp_gain_1(&output, 2);
  EXPECT_THAT(told("set_amp_gain "), ElementsAre("d0 1 1", "d0o1 2 1")) << "muted while the class is unknown";
  EXPECT_EQ(notify_poe_class(4), DA_OK);
  EXPECT_THAT(told("set_amp_gain "), ElementsAre("d0 -5 0", "d0o1 -4 0"));
  EXPECT_EQ(stored(user_files + "_d0.json"), R"({"api_1_amp_gain":{"gain":1.0}})");

  describe(R"(, "api_1_amp_gain": {"gain": 0, "poe_offsets": {"4": -6, "6": -9}})");
  EXPECT_EQ(notify_poe_class(3), DA_OK) << "also as the first call";
  EXPECT_EQ(told("set_amp_gain ").back(), "d0o1 -7 0");
  EXPECT_EQ(stored(user_files + "_d0o1.json"), R"({"api_1_amp_gain":{"gain":2.0}})");
}

TEST_F(Settings, ASetLeavesThePortsBelowWhatTheProductGivesThem) {
  const std::string bank = R"({"type": "parametric", "bands": [{"type": "peaking", "freq": 1000, "gain": 6, "q": 1}]})";
  put(product_files + "_d0o1.json", R"({"api_1_amp_gain": {"gain": 0, "poe_offsets": {"4": -20}}, "api_1_eq": )" +
                                        bank + R"(, "api_1_vereviz_eq": {"banks": [)" + bank + "]}}");
  start();
  notify_poe_class(4);
  const auto last = [](const std::string& beginning) {
    const auto lines = told(beginning);
    return lines.empty() ? "" : lines.back();
  };
  const bool on = true;
  told("");
  EXPECT_EQ(da_set_amp_gain_1(&device, 6), DA_OK);
  EXPECT_THAT(told("set_amp_gain "), ElementsAre("d0 6 0", "d0o1 -14 0"));
  EXPECT_EQ(da_set_eq_1(&device, nullptr, 0, &on), DA_OK);
  EXPECT_THAT(last("eq_write_band d0o1 1 0 0 "), StartsWith("1.04395308"));
  EXPECT_EQ(da_set_vereviz_eq_1(&device, nullptr, &on, nullptr), DA_OK);
  EXPECT_THAT(last("eq_write_band d0o1 4 0 2 "), StartsWith("1.04395308"));
}

TEST_F(Settings, ACProgramReachesTheApisWithoutAnInterface) {
  start();
  told("");
  ASSERT_EQ(set_all_without_an_interface(&output), DA_OK);
  const auto set = testing::IsSupersetOf<testing::Matcher<std::string>>(
      {StartsWith("eq_write_band d0o1 3 0 0 0.99"), StartsWith("eq_write_band d0o1 5 0 0 0.99"),
       "set_connection_mode d0o1 1", "set_speaker_ref d0o1 0 1"});
  const auto lines = told("");
  EXPECT_THAT(lines, set);
  EXPECT_THAT(lines, testing::IsSupersetOf<testing::Matcher<std::string>>(
                         {"set_xo_gain d0o1c0 1 -3", "set_xo_delay d0o1c1 12 260",
                          StartsWith("eq_write_band d0o1c1 6 0 0 0.99")}));
  da_set_sound_profile_1(&output, "flat");
  start();
  EXPECT_THAT(told(""), set);
}

TEST(Converters, ReadWhatIsStoredAndWriteItBack) {
  const struct {
    da_api api;
    const char *stored, *again;  // or the error's text
  } cases[]{
      {DA_API_NOISE_CANCELLING, "true", R"({"enabled":true})"},
      {DA_API_NOISE_CANCELLING, R"("yes")", "Internal error"},
      {DA_API_NOISE_REFERENCE, "3", R"({"gain":3.0})"},
      {DA_API_CONNECTION_MODE, R"("combined")", R"({"mode":"combined"})"},
      {DA_API_CONNECTION_MODE, R"({"mode":"odd"})", R"({"mode":"not specified"})"},
      {DA_API_AEC, "false", R"({"enabled":false})"},
      {DA_API_AEC, R"({"duplex":"half","limit":{"gain":-6}})", R"({"limit":{"gain":-6.0}})"},
      {DA_API_AMPLIFIER_GAIN, R"({"gain":1,"poe_offsets":{"4":-6,"3":"mute"}})",
       R"({"gain":1.0,"poe_offsets":{"4":-6.0,"3":"mute"}})"},
      {DA_API_AMPLIFIER_GAIN, R"({"gain":1,"poe_offsets":{"4":-6,"5":0}})", "Internal error"},
      {DA_API_AMPLIFIER_GAIN, R"({"gain":1,"poe_offsets":{"4":"off"}})", "Internal error"},
      {DA_API_EQ, R"({"type":"parametric","bands":[{"type":"high_pass","freq":80,"gain":2}]})",
       R"({"type":"parametric","bands":[{"type":"high_pass","freq":80}]})"},
      {DA_API_EQ, R"({"type":"parametric","bands":[{"type":"notch","freq":100.0}],"enabled":true})",
       R"({"enabled":true})"},
      {DA_API_EQ, R"({"type":"parametric","bands":[{"type":"notch","freq":4294968296}]})", "{}"},
      {DA_API_VEREVIZ_EQ, R"({"banks":[{"type":"parametric","bands":[],"headroom":{"min":0,"max":12}}]})",
       R"({"banks":[{"type":"parametric","bands":[],"headroom":{"min":0.0,"max":12.0},"legacy":false}]})"},
      {DA_API_VEREVIZ_EQ, R"({"banks":[{"type":"parametric","bands":[{"type":"notch","freq":99}],"legacy":1}]})",
       "Internal error"},
      {DA_API_VEREVIZ_EQ, "{}", ""},
      {DA_API_MIXER_MODE, R"({"2":1.5,"0x":"loud"})", R"({"2":1.5,"0":0.0})"},
      {DA_API_SPEAKER_REFERENCE, R"({"channels":["right","left"]})", R"({"channels":["left","right"]})"},
      {DA_API_SPEAKER_REFERENCE, R"({"channels":["right","right"]})", "Invalid argument"},
      {DA_API_SPEAKER_REFERENCE, R"({"channels":[1]})", "Invalid argument"},
      {DA_API_SUPPORTED_FREQUENCY_RANGE, R"({"low":100})", R"({"low":100})"},
      {DA_API_SUPPORTED_FREQUENCY_RANGE, R"({"low":4294968296})", "Internal error"},
      {DA_API_CROSSOVER, R"({"channels":[]})", "Invalid argument"},
      {DA_API_CROSSOVER,
       R"({"channels":[{"eq":{"type":"parametric","bands":[{"type":"notch","freq":99}]}},{"gain":""}]})",
       "Invalid argument"},
      {DA_API_SOUND_PROFILE, R"("flat")", R"({"name":"flat"})"},
      {DA_API_ENHANCEMENT_EQ, R"({"a":{"type":"graphic","bands":[]},"b":{"type":"parametric","bands":[]}})",
       R"({"b":{"type":"parametric","bands":[]}})"},
  };
  for (const auto& [api, text, expected] : cases) {
    Setting setting(api);
    jansson_support::Json again;
    da_error error = row_of(api).load(jansson_support::parse(text, JSON_DECODE_ANY)->get(), &setting);
    if (!error) error = row_of(api).save(&setting, base::out(again));
    EXPECT_EQ(error ? da_strerror(error) : compact(again.get()), expected) << text;
  }
}

}  // namespace
}  // namespace tonecore
