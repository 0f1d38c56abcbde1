// The grammar of texts: what is refused, with which words, and where.
#include <cmath>

#include "json/tests/outcome.h"

namespace json::tests {
namespace {

TEST(Syntax, NamesTheFaultAndItsPlace) {
  expect_from_text<Value>({
      {"", "EOF while parsing a value at line 1 column 0"},
      {" \n ", "EOF while parsing a value at line 2 column 1"},
      {"[1, 2", "EOF while parsing a list at line 1 column 5"},
      {"[1,", "EOF while parsing a value at line 1 column 3"},
      {"{\"a\":1", "EOF while parsing an object at line 1 column 6"},
      {"{\"a\"", "EOF while parsing an object at line 1 column 4"},
      {"{\"a\":", "EOF while parsing a value at line 1 column 5"},
      {"\"ab", "EOF while parsing a string at line 1 column 3"},
      {"\"ab\\", "EOF while parsing a string at line 1 column 4"},
      {"\"\\u12", "EOF while parsing a string at line 1 column 5"},
      {"tru", "EOF while parsing a value at line 1 column 3"},
      {"{\"a\" 1}", "expected `:` at line 1 column 6"},
      {"[1 2]", "expected `,` or `]` at line 1 column 4"},
      {"{\"a\":1 \"b\":2}", "expected `,` or `}` at line 1 column 8"},
      {"trve", "expected ident at line 1 column 3"},
      {"[\n  1,\n  x]", "expected value at line 3 column 3"},
      {"\"\\x\"", "invalid escape at line 1 column 3"},
      {"\"\\u12G4\"", "unexpected end of hex escape at line 1 column 6"},
      {"\"\\u12\"", "unexpected end of hex escape at line 1 column 6"},
      {"\"\\ud800x\"", "lone leading surrogate in hex escape at line 1 column 8"},
      {"\"\\ud800\\u0041\"", "lone leading surrogate in hex escape at line 1 column 13"},
      {"\"\\udc00\"", "invalid unicode code point at line 1 column 7"},
      {"\"\xff\"", "invalid unicode code point at line 1 column 2"},
      {"\"\xed\xa0\x80\"", "invalid unicode code point at line 1 column 3"},
      {"\"a\tb\"", "control character (\\u0000-\\u001F) found while parsing a string at line 1 column 3"},
      {"{1:2}", "key must be a string at line 1 column 2"},
      {"[1,]", "trailing comma at line 1 column 4"},
      {"{\"a\":1, }", "trailing comma at line 1 column 9"},
      {"1 \n 2", "trailing characters at line 2 column 2"},
      {"01", "invalid number at line 1 column 2"},
      {"1.x", "invalid number at line 1 column 3"},
      {"-", "EOF while parsing a value at line 1 column 1"},
      {"1e400", "number out of range at line 1 column 5"},
  });
}

TEST(Syntax, OnlyFourBytesAreWhiteSpace) {
  EXPECT_EQ(from_text<Value>("\t\r\n [ 1 , 2 ] \n"), "[1,2]");
  EXPECT_EQ(from_text<Value>("\v1"), "expected value at line 1 column 1");
  EXPECT_EQ(from_text<Value>(std::string_view("1\0", 2)), "trailing characters at line 1 column 2");
}

TEST(Syntax, HoldsAtMost127LevelsOpen) {
  const auto nested = [](std::size_t levels) { return std::string(levels, '[') + std::string(levels, ']'); };
  EXPECT_EQ(from_text<Value>(nested(127)), nested(127));
  EXPECT_EQ(from_text<Value>(nested(128)), "recursion limit exceeded at line 1 column 128");
  // A level that was closed is free again.
  EXPECT_EQ(from_text<Value>("[" + nested(126) + "," + nested(126) + "]").substr(0, 2), "[[");
}

TEST(Syntax, DecodesEscapes) {
  const auto text = json::read<std::string>(R"("\"\\\/\b\f\n\r\t\u00e9\u20ac\ud83d\ude00 åäö, longer than one block")");
  EXPECT_EQ(text.value(), "\"\\/\b\f\n\r\t\u00e9\u20ac\U0001F600 åäö, longer than one block");
}

TEST(Numbers, KeepTheirValue) {
  expect_from_text<Value>({
      {"18446744073709551615", "18446744073709551615"},
      {"18446744073709551616", "1.8446744073709552e19"},
      {"-9223372036854775808", "-9223372036854775808"},
      {"-9223372036854775809", "-9.223372036854776e18"},
      {"1.0", "1.0"},
      {"1e3", "1000.0"},
      {"1e15", "1000000000000000.0"},
      {"1e16", "1e16"},
      {"1e21", "1e21"},
      {"12345678901234567890123", "1.2345678901234568e22"},
      {"0.00001", "0.00001"},
      {"0.0000015", "1.5e-6"},
      {"-0.5", "-0.5"},
      {"-0.0", "-0.0"},
      {"1e-400", "0.0"},
      {"0e999999999999999999999", "0.0"},
      {"5e-324", "5e-324"},
  });
}

TEST(Numbers, FitTheirWidth) {
  expect_from_text<std::vector<std::uint8_t>>({
      {"[0,255]", "[0,255]"},
      {"[256]", "invalid value: integer `256`, expected u8 at line 1 column 4"},
      {"[-1]", "invalid value: integer `-1`, expected u8 at line 1 column 3"},
      {"[1.0]", "invalid type: floating point `1.0`, expected u8 at line 1 column 4"},
      {"[1e2]", "invalid type: floating point `100.0`, expected u8 at line 1 column 4"},
      {"[null]", "invalid type: null, expected u8 at line 1 column 5"},
  });
  EXPECT_EQ(from_text<std::int64_t>("9223372036854775808"),
            "invalid value: integer `9223372036854775808`, expected i64 at line 1 column 19");
  EXPECT_EQ(from_text<std::int16_t>("-32768"), "-32768");
  // What a float can't hold stays a number.
  expect_from_text<std::vector<float>>({{"[3.4028235e38,-1e39]", "[3.4028235e38,-3.4028235e38]"}});
}

TEST(Numbers, SinglePrecisionIsShortInATextAndWideInATree) {
  const std::vector<float> gains{33.333336f, 0.1f};
  EXPECT_EQ(json::compact(gains), "[33.333336,0.1]");
  EXPECT_EQ(json::compact(json::value(gains)), "[33.333335876464844,0.10000000149011612]");
  EXPECT_EQ(json::sorted_compact(gains), json::compact(json::value(gains)));
}

TEST(Numbers, WhatIsNotFiniteIsNull) {
  EXPECT_EQ(json::compact(std::vector<double>{NAN, INFINITY, 2}), "[null,null,2.0]");
  EXPECT_EQ(json::compact(json::value(NAN)), "null");
  EXPECT_EQ(from_text<double>("null"), "invalid type: null, expected f64 at line 1 column 4");
}

TEST(Texts, AreEscapedAsLittleAsPossible) {
  std::string all;
  for (char c = 0; c < 0x30; ++c) all += c;
  all += "\\\x7f/é";
  EXPECT_EQ(json::compact(all),
            R"("\u0000\u0001\u0002\u0003\u0004\u0005\u0006\u0007\b\t\n\u000b\f\r\u000e\u000f\u0010\u0011\u0012\u0013)"
            R"(\u0014\u0015\u0016\u0017\u0018\u0019\u001a\u001b\u001c\u001d\u001e\u001f !\"#$%&'()*+,-./\\)"
            "\x7f/é\"");
  // Whatever the length, the one character that needs an escape is found.
  for (std::size_t size = 1; size < 40; ++size) {
    for (std::size_t at = 0; at < size; ++at) {
      std::string text(size, 'x');
      text[at] = '"';
      EXPECT_EQ(json::read<std::string>(json::compact(text)).value(), text);
    }
  }
}

}  // namespace
}  // namespace json::tests
