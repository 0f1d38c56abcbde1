#include <gtest/gtest.h>

#include "json/json.h"
#include "json/merge.h"
#include "json/pointer.h"

namespace json::tests {
namespace {

Value parsed(std::string_view text) { return json::read<Value>(text).value(); }

TEST(Value, KeepsObjectsSortedAndTheLastOfTwins) {
  EXPECT_EQ(compact(parsed(R"({"b":1,"a":{"y":1,"x":2},"b":3})")), R"({"a":{"x":2,"y":1},"b":3})");
  Object object{{"z", 1}, {"a", 2}, {"z", 3}};
  object.set("m", "new");
  object["a"] = nullptr;
  EXPECT_TRUE(object.erase("z"));
  EXPECT_EQ(compact(object), R"({"a":null,"m":"new"})");
}

TEST(Value, EmptyOnesCanBeFilled) {
  for (const auto& [empty, filled] :
       {std::pair(Value(""), R"("x")"), {Value(Array()), "[1]"}, {Value(Object()), R"({"k":1})"}}) {
    Value value = empty;
    EXPECT_EQ(value, parsed(compact(empty)));
    if (value.string()) *value.string() += 'x';
    if (value.array()) value.array()->push_back(1);
    if (value.object()) value.object()->set("k", 1);
    EXPECT_EQ(compact(value), filled);
    const Value copy = value;
    value = std::move(value);
    EXPECT_EQ(value, copy);
    EXPECT_NE(value, empty);
  }
}

TEST(Value, TellsIntegersThatFit) {
  EXPECT_EQ(parsed("-1").i64(), -1);
  EXPECT_FALSE(parsed("-1").u64());
  EXPECT_FALSE(parsed("9223372036854775808").i64());
  EXPECT_FALSE(parsed("1.0").u64());
  EXPECT_EQ(parsed("-2").number(), -2.0);
  EXPECT_EQ(Value(5), Value(5u));
}

TEST(Pointer, FindsWhatItNames) {
  Value root = parsed(R"({"a":{"b/c":[10,{"~":1}],"":2},"~1":3})");
  const auto at = [&](std::string_view pointer) {
    const Value* const found = find(std::as_const(root), pointer);
    return found ? compact(*found) : "nothing";
  };
  EXPECT_EQ(at(""), compact(root));
  EXPECT_EQ(at("/a/b~1c/0"), "10");
  EXPECT_EQ(at("/a/b~1c/1/~0"), "1");
  EXPECT_EQ(at("/a/"), "2");
  EXPECT_EQ(at("/~01"), "3");
  for (const auto* none : {"a", "/b", "/a/b~1c/2", "/a/b~1c/00", "/a/b~1c/-", "/a/b~1c/", "/a/b~1c/0/x", "/"}) {
    EXPECT_EQ(at(none), "nothing") << none;
  }
  *find(root, "/a") = 1;
  EXPECT_EQ(compact(root), R"({"a":1,"~1":3})");
}

TEST(Merge, FollowsTheStandard) {
  struct Case {
    std::string_view target, patch, result;
  };
  // The examples of RFC 7386, and one with members on all sides.
  for (const auto& [target, patch, result] : std::initializer_list<Case>{
           {R"({"a":"b"})", R"({"a":"c"})", R"({"a":"c"})"},
           {R"({"a":"b"})", R"({"b":"c"})", R"({"a":"b","b":"c"})"},
           {R"({"a":"b"})", R"({"a":null})", R"({})"},
           {R"({"a":"b","b":"c"})", R"({"a":null})", R"({"b":"c"})"},
           {R"({"a":["b"]})", R"({"a":"c"})", R"({"a":"c"})"},
           {R"({"a":"c"})", R"({"a":["b"]})", R"({"a":["b"]})"},
           {R"({"a":{"b":"c"}})", R"({"a":{"b":"d","c":null}})", R"({"a":{"b":"d"}})"},
           {R"({"a":[{"b":"c"}]})", R"({"a":[1]})", R"({"a":[1]})"},
           {R"(["a","b"])", R"(["c","d"])", R"(["c","d"])"},
           {R"({"a":"b"})", R"(["c"])", R"(["c"])"},
           {R"({"a":"foo"})", "null", "null"},
           {R"({"e":null})", R"({"a":1})", R"({"a":1,"e":null})"},
           {"[1,2]", R"({"a":"b","c":null})", R"({"a":"b"})"},
           {"{}", R"({"a":{"bb":{"ccc":null}}})", R"({"a":{"bb":{}}})"},
           {R"({"b":1,"d":{"x":1},"f":1})", R"({"a":2,"b":null,"d":{"y":2},"e":null,"g":2})",
            R"({"a":2,"d":{"x":1,"y":2},"f":1,"g":2})"},
       }) {
    Value merged = parsed(target);
    merge(merged, parsed(patch));
    EXPECT_EQ(compact(merged), result) << target << ' ' << patch;
  }
}

}  // namespace
}  // namespace json::tests
