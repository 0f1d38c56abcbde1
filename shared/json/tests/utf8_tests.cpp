#include <gtest/gtest.h>

#include "json/json.h"
#include "json/utf8.h"

namespace json {
namespace {

TEST(Utf8, ReplacesWhatIsNone) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"a\u00E4\u20AC\U0001F3B5", "a\u00E4\u20AC\U0001F3B5"},
      {"K\xF6ln", "K\uFFFDln"},
      {"\xC0\xAF", "\uFFFD\uFFFD"},                      // overlong
      {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},            // half of a surrogate pair
      {"\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},  // beyond the last character
      {"cut \xE2\x82", "cut \uFFFD\uFFFD"},
  };
  for (const auto& [text, valid] : cases) {
    EXPECT_EQ(valid_utf8(text), valid);
    EXPECT_EQ(is_utf8(text), text == valid);
    EXPECT_EQ(compact(std::string(text)), '"' + std::string(valid) + '"');
  }
}

}  // namespace
}  // namespace json
