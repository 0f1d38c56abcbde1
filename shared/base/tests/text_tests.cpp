#include <gmock/gmock.h>

#include "base/text.h"

namespace base {
namespace {

using testing::ElementsAre;

TEST(Text, SplitKeepsEmptyPieces) {
  EXPECT_THAT(split("", ','), ElementsAre(""));
  EXPECT_THAT(split(",a,,bc,", ','), ElementsAre("", "a", "", "bc", ""));
}

TEST(Text, ANumberIsTheWholeTextAndFitsItsType) {
  EXPECT_EQ(whole_number<std::uint16_t>("65535"), 65535);
  for (const char* wrong : {"", "65536", "-1", "+1", " 1", "1 ", "1x"})
    EXPECT_EQ(whole_number<std::uint16_t>(wrong), std::nullopt) << wrong;
}

}  // namespace
}  // namespace base
