#include <gmock/gmock.h>

#include "tonecore/common/lists.h"
#include "tonecore/common/tests/device.h"

namespace tonecore {
namespace {

using jansson_support::Json;
using testing::HasSubstr;

struct Store : testing::Test {
  // The value and the reported flags, or the error's text.
  std::string read(const char* key, unsigned flags) {
    json_t* value = nullptr;
    unsigned found = 0;
    if (const da_error error = conf_read_key_value(&channel, key, &value, flags, &found)) return da_strerror(error);
    const Json owned(flags & CONF_MERGE ? value : nullptr);
    return compact(value) + " " + std::to_string(found);
  }
  da_error write(const char* key, int number) {
    return conf_update_key_value(&channel, key, jansson_support::make(number).get());
  }

  PrivateRoot root;
  const da_port channel = da_port_device_output_channel(0, 1, 0);
  const std::string own_file = user_files + "_d0o1c0.json";
};

TEST_F(Store, SearchesLevelByLevelAndOnEachFromThePortUpwards) {
  put(user_files + "_d0.json", R"({"both": {"a": 1}})");
  put(product_files + "_d0o1c0.json", R"({"both": {"a": 2, "b": 3}})");
  put(product_files + ".json", R"({"base": 4})");
  put(default_files + "_o.json", R"({"output": 5, "both": {"b": 6}})");
  EXPECT_EQ(read("both", 15), R"({"a":1} 9)");
  EXPECT_EQ(read("both", 7), R"({"a":2,"b":3} 18)");
  EXPECT_EQ(read("both", 15 | CONF_MERGE), R"({"a":1,"b":3} 27)") << "the defaults add nothing";
  EXPECT_EQ(read("base", 15), "4 10");
  EXPECT_EQ(read("output", 15), "5 12");
  EXPECT_EQ(read("output", 7), "Not found");
  EXPECT_EQ(read("output", CONF_WALK_UP), "Invalid argument");
  EXPECT_EQ(read("output", 64), "Invalid argument");
  EXPECT_EQ(read("both", 15), R"({"a":1} 9)") << "a merge changes no document";
}

TEST_F(Store, WritesOnlyChangesAndRemovesAnEmptyFile) {
  ASSERT_EQ(write("a", 1), DA_OK);
  EXPECT_EQ(base::read_text(own_file), "{\n    \"a\": 1\n}");
  put(own_file, "untouched");
  EXPECT_EQ(write("a", 1), DA_OK);
  conf_set_ignore_writes(true);
  EXPECT_EQ(write("a", 2), DA_OK);
  conf_set_ignore_writes(false);
  EXPECT_EQ(conf_update_key_value(&channel, "b", nullptr), DA_ERROR_NOT_FOUND);
  EXPECT_EQ(base::read_text(own_file), "untouched");
  EXPECT_EQ(conf_update_key_value(&channel, "a", nullptr), DA_OK);
  EXPECT_FALSE(std::filesystem::exists(own_file));
}

TEST_F(Store, AValueThatCouldNotBeSavedHoldsAndIsSavedTheNextTime) {
  std::filesystem::create_directories(own_file + "/in the way");
  EXPECT_THAT(logged_by([&] { EXPECT_EQ(write("a", 1), DA_OK); }), HasSubstr("Failed to save internal configuration"));
  EXPECT_EQ(read("a", 1), "1 17");
  std::filesystem::remove_all(own_file);
  EXPECT_EQ(write("a", 1), DA_OK);
  EXPECT_EQ(stored(own_file), R"({"a":1})");
}

TEST_F(Store, ADamagedFileReadsAsEmptyAndIsReplaced) {
  for (const char* damaged : {"{\"a\": 1", "[1]", ""}) {
    conf_free();
    put(own_file, damaged);
    EXPECT_THAT(logged_by([&] { EXPECT_EQ(read("a", 15), "Not found"); }), HasSubstr("is malformed"));
    EXPECT_EQ(write("b", 2), DA_OK);
    EXPECT_EQ(stored(own_file), R"({"b":2})");
  }
}

TEST_F(Store, AnEmptyDocumentIsDeletedOnlyWhereItIsTheUsers) {
  put(own_file, "{}");
  put(product_files + "_d0.json", "{}");
  read("a", 15);
  EXPECT_EQ(stored(own_file), "");
  EXPECT_EQ(stored(product_files + "_d0.json"), "{}");
}

TEST_F(Store, AnIdentityThatIsMissingOrAPathIsAskedForAgain) {
  std::filesystem::remove("/etc/romtag/HWID");
  EXPECT_EQ(write("a", 1), DA_ERROR_INTERNAL);
  put("/etc/romtag/HWID", "../HW");
  EXPECT_EQ(write("a", 1), DA_ERROR_INTERNAL);
  put("/etc/romtag/HWID", "HW");
  EXPECT_EQ(write("a", 1), DA_OK);
}

TEST_F(Store, BackendsWithoutALibraryAreSkipped) {
  put(product_files + ".json", R"({"backends": [{"lib": "a", "device": "x"}, {"codec": "c"}, 7, {"lib": "b"}]})");
  List list;
  ASSERT_EQ(conf_util_get_device_backends(&channel, base::out(list)), DA_OK);
  const auto backends = elements<conf_backend>(list.get());
  ASSERT_EQ(backends.size(), 2u);
  EXPECT_STREQ(backends[0].value.device, "x");
  EXPECT_STREQ(backends[1].value.lib, "b");
}

}  // namespace
}  // namespace tonecore
