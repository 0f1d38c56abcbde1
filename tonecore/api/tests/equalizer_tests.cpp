#include <da_eq.h>

#include "tonecore/api/tests/product.h"

namespace tonecore {
namespace {

using testing::Contains;
using testing::EndsWith;
using testing::SizeIs;

const auto passes = EndsWith(" 1 0 0 0 0");
const auto filters = testing::Not(passes);

struct Equalizers : Product {
  Equalizers() {
    put("/usr/share/tonecore/enhancements/voice.json", R"({"name": "voice", "description": "Clearer"})");
    start();
    told("");
  }
  da_error add_profile(const char* name, const char* enhancement = "voice") {
    const sp_sound_profile profile{const_cast<char*>(name), {const_cast<char*>(enhancement)}, bands, 1};
    return da_add_sound_profile_1(&device, &profile);
  }

  da_eq_band two[2]{{DA_EQ_PEAKING, 1000, 6, 1}, {DA_EQ_LOW_PASS, 8000, 0, DA_UNSET}};
  da_eq_band* const bands = two;
  const bool on = true, off = false;
};

TEST(Bands, HaveLimits) {
  const std::pair<da_eq_band, bool> cases[]{
      {{DA_EQ_PEAKING, 20, -48, 0.127}, true},   {{DA_EQ_PEAKING, 20000, 48, 90}, true},
      {{DA_EQ_PEAKING, 19, 0, 1}, false},        {{DA_EQ_PEAKING, 20001, 0, 1}, false},
      {{DA_EQ_PEAKING, 99, 0, DA_UNSET}, false}, {{DA_EQ_HIGH_SHELF, 99, 48.1, DA_UNSET}, false},
      {{DA_EQ_NOTCH, 99, 60, DA_UNSET}, true},   {{DA_EQ_NOTCH, 99, 0, 0.12}, false},
      {{DA_EQ_LOW_SHELF, 99, NAN, 1}, false}};
  for (const auto& each : cases) EXPECT_EQ(eq_validate(&each.first, 1, 1), each.second) << &each - cases;
}

TEST_F(Equalizers, FillTheirBlockAndKeepThePartThatWasNotGiven) {
  ASSERT_EQ(da_set_int_eq_1(&output, &bands, 2, nullptr), DA_OK);
  EXPECT_THAT(told("eq_write_band d0o1 0 0 "), ElementsAre(StartsWith("0 1.04395308"), filters, passes, passes));
  ASSERT_EQ(da_set_int_eq_1(&output, nullptr, 0, &off), DA_OK);
  EXPECT_THAT(told(""), ElementsAre(passes, passes, passes, passes));
  ASSERT_EQ(da_set_int_eq_1(&output, nullptr, 0, &on), DA_OK);
  EXPECT_THAT(told(""), ElementsAre(filters, filters, passes, passes));
  EXPECT_EQ(da_set_int_eq_1(&output, &bands, 0, nullptr), DA_ERROR_INVALID_ARGUMENT);
}

TEST_F(Equalizers, ABandThatCannotBeStoredIsRefusedBeforeAnybodyHearsOfIt) {
  for (const da_eq_band& lost : {da_eq_band{DA_EQ_TYPE_COUNT, 1000, 0, DA_UNSET},
                                 {DA_EQ_PEAKING, 1000, NAN, 1},
                                 {DA_EQ_LOW_PASS, 1000, 0, NAN}}) {
    two[1] = lost;
    for (const auto set : {da_set_int_eq_1, da_set_eq_1, da_set_protection_eq_1}) {
      EXPECT_EQ(set(&output, &bands, 2, &on), DA_ERROR_INVALID_ARGUMENT);
    }
    OwningList<vereviz_eq_filter_bank> banks;
    banks.add({bands, 2});
    pk_list* list = banks.get();
    EXPECT_EQ(da_set_vereviz_eq_1(&output, &list, &on, nullptr), DA_ERROR_INVALID_ARGUMENT);
    const crossover_channel channels[]{{}, {.bands = bands, .count = 2}};
    EXPECT_EQ(da_set_xo_1(&output, channels, 2), DA_ERROR_INVALID_ARGUMENT);

    OwningList<da_eq_parametric_filter_bank> eqs;
    eqs.add("voice", {bands, 2});
    EXPECT_EQ(da_set_enhancement_eq_1(&output, eqs.get()), DA_ERROR_NOT_SUPPORTED);
    const sp_sound_profile profile{const_cast<char*>("talk"), {const_cast<char*>("voice")}, bands, 2};
    EXPECT_EQ(da_add_sound_profile_1(&device, &profile), DA_ERROR_NOT_SUPPORTED);
  }
  OwningList<vereviz_eq_filter_bank> endless;
  endless.add({.headroom = da_range_double(0, INFINITY)});
  pk_list* list = endless.get();
  EXPECT_EQ(da_set_vereviz_eq_1(&output, &list, &on, nullptr), DA_ERROR_INVALID_ARGUMENT);
  EXPECT_THAT(told(""), IsEmpty());
  EXPECT_EQ(stored(user_files + "_d0o1.json"), "");
}

TEST_F(Equalizers, ARefusedBandFailsTheSettingAfterTheOthersAreWritten) {
  refuse("eq_write_band d0 1 0 0\neq_write_band d0 4 1");
  EXPECT_EQ(da_set_eq_1(&device, &bands, 2, nullptr), DA_ERROR_INTERNAL);
  EXPECT_THAT(told(""), SizeIs(7));
  EXPECT_EQ(da_set_vereviz_eq_1(&device, nullptr, &on, nullptr), DA_ERROR_INTERNAL);
  EXPECT_EQ(stored(user_files + "_d0.json"), "");
}

TEST_F(Equalizers, AShortBankIsFilledWithItsLastBandAndLegacySelectsBanks) {
  OwningList<vereviz_eq_filter_bank> banks;
  for (const bool legacy : {false, true}) banks.add({bands, 2, VEREVIZ_EQ_PARAMETRIC, da_range_double(0, 6), legacy});
  pk_list* list = banks.get();
  ASSERT_EQ(da_set_vereviz_eq_1(&device, &list, &on, nullptr), DA_OK);
  const auto first = told("eq_write_band d0 4 0 ");
  ASSERT_THAT(first, ElementsAre(filters, filters, filters));
  EXPECT_EQ(first[1].substr(1), first[2].substr(1));
  ASSERT_EQ(da_set_vereviz_eq_1(&device, nullptr, nullptr, &on), DA_OK);
  EXPECT_THAT(told(""), ElementsAre(passes, passes, passes, filters, filters, filters));
  banks.add({.headroom = da_range_double(0, 6)});
  EXPECT_EQ(da_set_vereviz_eq_1(&device, &list, nullptr, nullptr), DA_ERROR_NOT_SUPPORTED);
}

TEST_F(Equalizers, CustomProfilesComeAndGoAndStayInTheirFolder) {
  EXPECT_EQ(add_profile("../out"), DA_ERROR_INVALID_ARGUMENT);
  EXPECT_EQ(add_profile("talk", "unknown"), DA_ERROR_INVALID_ARGUMENT);
  EXPECT_EQ(add_profile("flat"), DA_ERROR_ALREADY_EXISTS);
  ASSERT_EQ(add_profile("talk"), DA_OK);
  ASSERT_EQ(da_set_sound_profile_1(&output, "talk"), DA_OK);

  const std::string folder = "/etc/vereviz/tonecore/profiles/",
                    rest = R"(", "enhancement": "none", "eq": {"type": "parametric", "bands": []}})";
  put(folder + "damaged.json", "{");
  put(folder + "shadow.json", R"({"name": "flat)" + rest);
  put(folder + "planted.json", R"({"name": "../conf/hwid/HW_d0o1)" + rest);
  EXPECT_THAT(logged_by([&] { start(); }), HasSubstr("some profiles might not be available"));
  EXPECT_THAT(told("set_enhancement "), ElementsAre("d0 none", "d0 none", "d0o1 voice"));
  EXPECT_EQ(da_remove_sound_profile_1("../conf/hwid/HW_d0o1"), DA_ERROR_INTERNAL);
  EXPECT_EQ(da_remove_sound_profile_1("flat"), DA_ERROR_NOT_SUPPORTED);
  EXPECT_EQ(da_remove_sound_profile_1("talk"), DA_OK);
  EXPECT_EQ(da_remove_sound_profile_1("talk"), DA_ERROR_NOT_FOUND);
  EXPECT_FALSE(std::filesystem::exists(folder + "talk.json"));

  EXPECT_NE(stored(user_files + "_d0o1.json"), "");
  EXPECT_EQ(da_set_sound_profile_1(&output, "talk"), DA_OK);
  EXPECT_THAT(told("set_enhancement "), ElementsAre("d0o1 none"));
  EXPECT_EQ(stored(user_files + "_d0o1.json"), "");
}

TEST_F(Equalizers, ANewEnhancementEqReachesAnInheritedProfileAndSparesOwnOnes) {
  add_profile("talk");
  da_set_sound_profile_1(&device, "talk");
  da_set_sound_profile_1(&channel, "flat");
  told("");
  OwningList<da_eq_parametric_filter_bank> eqs;
  eqs.add("voice", {bands, 1});
  ASSERT_EQ(da_set_enhancement_eq_1(&output, eqs.get()), DA_OK);
  const auto lines = told("");
  EXPECT_THAT(lines, Contains(StartsWith("eq_write_band d0o1 3 0 0 1.04395308")));
  EXPECT_THAT(lines, Contains("set_enhancement d0o1c0 none"));
  eqs.add("unknown", {});
  EXPECT_EQ(da_set_enhancement_eq_1(&output, eqs.get()), DA_ERROR_NOT_SUPPORTED);
}

TEST_F(Equalizers, APortsOwnEnhancementEqHoldsUnderAnInheritedProfileUntilItIsReset) {
  add_profile("talk");
  da_set_sound_profile_1(&device, "talk");
  OwningList<da_eq_parametric_filter_bank> eqs;
  eqs.add("voice", {bands, 1});
  ASSERT_EQ(da_set_enhancement_eq_1(&output, eqs.get()), DA_OK);
  const std::string block = "eq_write_band d0o1 3 0 ";

  start();
  EXPECT_THAT(told(block), ElementsAre(filters, passes));
  ASSERT_EQ(da_set_sound_profile_1(&device, "flat"), DA_OK);
  EXPECT_THAT(told(block), ElementsAre(passes, passes));
  ASSERT_EQ(da_set_sound_profile_1(&device, "talk"), DA_OK);
  EXPECT_THAT(told(block), ElementsAre(filters, passes));
  ASSERT_EQ(da_api_reset(&output, DA_API_ENHANCEMENT_EQ), DA_OK);
  EXPECT_THAT(told(block), ElementsAre(passes, passes));
  EXPECT_EQ(stored(user_files + "_d0o1.json"), "");
}

}  // namespace
}  // namespace tonecore
