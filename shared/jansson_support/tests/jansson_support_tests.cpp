#include <gtest/gtest.h>

#include "jansson_support/jansson_support.h"

namespace jansson_support {
namespace {

TEST(Jansson, ReadsOnlyWhatFitsTheType) {
  const Json value = *parse(R"({"port": 4294973296, "gain": -3, "half": 0.5, "on": "true"})");
  EXPECT_EQ(member<std::int64_t>(value.get(), "port"), 4294973296);
  EXPECT_EQ(member<int>(value.get(), "port"), std::nullopt);
  EXPECT_EQ(member<unsigned>(value.get(), "gain"), std::nullopt);
  EXPECT_EQ(member<double>(value.get(), "gain"), -3.0);
  EXPECT_EQ(member<int>(value.get(), "half"), std::nullopt);
  EXPECT_EQ(member<bool>(value.get(), "on"), std::nullopt);
  EXPECT_EQ(member<std::string>(nullptr, "on"), std::nullopt);
  EXPECT_FALSE(parse({}));
}

TEST(Jansson, BuildsInTheOrderGiven) {
  EXPECT_EQ(dump(object("z", array(1, true, ""), "a", object("b", std::string("c"))).get()),
            R"({"z": [1, true, ""], "a": {"b": "c"}})");
}

}  // namespace
}  // namespace jansson_support
