// Records in all their forms, from texts and from value trees.
#include <map>
#include <memory>
#include <set>
#include <unordered_map>

#include "json/pointer.h"
#include "json/tests/outcome.h"

namespace json::tests {
namespace {

struct Row {
  std::string id = "fresh";
  std::uint32_t track = 0;
};
constexpr auto describe(As<Row>) {
  return record("Row", closed, member("id", &Row::id, defaulted), member("trackId", &Row::track));
}

struct Site {
  std::uint64_t port = 0;
  std::optional<std::string> name;
  std::optional<std::string> owner;
  std::optional<std::string> must;
  std::vector<Row> rows;
};
constexpr auto describe(As<Site>) {
  return record("Site", open, member("port", &Site::port), member("name", &Site::name),
                member("owner", &Site::owner, omitted), member("must", &Site::must, mandatory),
                member("rows", &Site::rows, defaulted));
}

TEST(Record, ReadsItsMembersInAnyOrder) {
  expect_from_text<Site>({
      {R"({"rows":[{"trackId":7}],"other":[{}],"must":null,"port":1,"owner":"o"})",
       R"({"port":1,"name":null,"owner":"o","must":null,"rows":[{"id":"fresh","trackId":7}]})"},
      {R"([1,null,null,"m",[["a",2],{"trackId":3}]])",
       R"({"port":1,"name":null,"must":"m","rows":[{"id":"a","trackId":2},{"id":"fresh","trackId":3}]})"},
      {R"({ "port" : 1 , "must" : "\u0061" })", R"({"port":1,"name":null,"must":"a","rows":[]})"},
      {R"({"p\u006frt":1,"must":null})", R"({"port":1,"name":null,"must":null,"rows":[]})"},
  });
}

TEST(Record, NamesTheFirstFaultOfAText) {
  expect_from_text<Site>({
      {"5", "invalid type: integer `5`, expected struct Site at line 1 column 1"},
      {R"({"port":1})", "missing field `must` at line 1 column 10"},
      {R"({"name":"x"})", "missing field `port` at line 1 column 12"},
      {R"({"port":1,"port":1})", "duplicate field `port` at line 1 column 16"},
      {R"({"name":null,"port":1,"name":null})", "duplicate field `name` at line 1 column 28"},
      {R"({"port":"1"})", "invalid type: string \"1\", expected u64 at line 1 column 11"},
      {R"({"port":[)", "invalid type: sequence, expected u64 at line 1 column 9"},
      {R"({"Port":tru})", "expected ident at line 1 column 12"},
      {R"({"port":1,"must":null,"rows":[{"trackId":1,"x":2}]})",
       "unknown field `x`, expected `id` or `trackId` at line 1 column 46"},
      {R"({"port":1,"must":null,"rows":null})", "invalid type: null, expected a sequence at line 1 column 33"},
      {"[1,null,null]", "invalid length 3, expected struct Site with 5 elements at line 1 column 13"},
      {"[1,null,null,null,[],6]", "trailing characters at line 1 column 22"},
      {"[1,null,null,null,[],]", "trailing comma at line 1 column 22"},
  });
  expect_from_text<Row>({{"[]", "invalid length 1, expected struct Row with 2 elements at line 1 column 2"}});
}

TEST(Record, NamesTheFirstFaultOfATreeInTheOrderOfItsKeys) {
  expect_from_tree<Site>({
      {R"({"port":"1","name":5})", "invalid type: integer `5`, expected a string"},
      {"[1,null,null,null,[],6]", "invalid length 6, expected fewer elements in array"},
      {R"({"port":1,"must":null,"rows":{}})", "invalid type: map, expected a sequence"},
  });
}

TEST(Record, ClassesItsFaults) {
  const auto error = [](std::string_view text) { return json::read<Row>(text).error(); };
  EXPECT_EQ(error("{").kind, Error::Kind::end_of_input);
  EXPECT_EQ(error("{]").kind, Error::Kind::syntax);
  EXPECT_EQ(error("{}").kind, Error::Kind::data);
  EXPECT_EQ(error("{}").reason, Error::Reason::missing_field);
  EXPECT_EQ(error("null").reason, Error::Reason::invalid_type);
  EXPECT_EQ(error(R"({"x":1})").reason, Error::Reason::unknown_field);
  EXPECT_EQ(error(R"({"trackId":-1})").reason, Error::Reason::other);
}

struct Metadata {
  std::optional<std::string> title;
  std::optional<std::string> artist;
};
constexpr auto describe(As<Metadata>) {
  return record("Metadata", open, member("title", &Metadata::title), member("artist", &Metadata::artist));
}

struct Track {
  std::string file;
  Metadata metadata;
  std::uint64_t duration = 0;
};
constexpr auto describe(As<Track>) {
  return record("Track", closed, member("filename", &Track::file), flattened(&Track::metadata),
                member("duration", &Track::duration));
}

TEST(Flattened, ARecordStandsBesideTheOtherMembers) {
  const std::vector<Case> both{
      {R"({"title":"t","duration":1,"filename":"f"})", R"({"filename":"f","title":"t","artist":null,"duration":1})"},
  };
  expect_from_text<Track>(both);
  expect_from_tree<Track>(both);
  // The record's own members come first, whatever stands before them; then the part's; then what nobody takes.
  expect_from_text<Track>({
      {R"({"title":5,"more":1,"filename":"f"})", "missing field `duration` at line 1 column 35"},
      {R"({"more":1,"title":5,"filename":"f","duration":1})",
       "invalid type: integer `5`, expected a string at line 1 column 48"},
      {R"({"more":1,"title":"a","title":"b","filename":"f","duration":1})",
       "duplicate field `title` at line 1 column 62"},
      {R"({"more":1,"title":"a","filename":"f","duration":1})", "unknown field `more` at line 1 column 50"},
      {R"(["f"])", "invalid type: sequence, expected struct Track at line 1 column 1"},
  });
}

// Whichever of the two is used first, the other's table is made while its own is not finished.
template <int>
struct Node;
template <int first>
struct Children {
  std::vector<Node<first>> nodes;
};
template <int first>
struct Node {
  int id = 0;
  Children<first> children;
};
template <int first>
constexpr auto describe(As<Children<first>>) {
  return record("Children", closed, member("nodes", &Children<first>::nodes));
}
template <int first>
constexpr auto describe(As<Node<first>>) {
  return record("Node", closed, member("id", &Node<first>::id), flattened(&Node<first>::children));
}

TEST(Flattened, APartMayHoldItsRecord) {
  expect_from_text<Children<0>>({{R"({"nodes":[{"nodes":[],"id":2}]})", R"({"nodes":[{"id":2,"nodes":[]}]})"}});
  expect_from_text<Node<1>>(
      {{R"({"nodes":[{"nodes":[],"id":2}],"id":1})", R"({"id":1,"nodes":[{"id":2,"nodes":[]}]})"}});
}

struct Suberror {
  std::string reason;
  Object extra;
};
constexpr auto describe(As<Suberror>) {
  return record("Suberror", open, member("reason", &Suberror::reason), flattened(&Suberror::extra));
}

TEST(Flattened, AnObjectTakesWhatIsLeft) {
  expect_from_text<Suberror>({
      {R"({"z":[1,{"y":2}],"reason":"r","a":null})", R"({"reason":"r","a":null,"z":[1,{"y":2}]})"},
      {R"({"z":[1,}],"reason":"r"})", "expected value at line 1 column 9"},
  });
  const Suberror error{"r", {{"z", 1}, {"a", 2}}};
  EXPECT_EQ(json::sorted_compact(error), R"({"a":2,"reason":"r","z":1})");
}

enum class Order { Linear, Shuffle };
constexpr auto describe(As<Order>) { return names("Order", "Linear", "Shuffle"); }

TEST(Raw, KeepsItsTextAndIsWrittenLikeTheRest) {
  const auto raw = json::read<std::vector<Raw>>("[ {\"b\": \"x \\\" y\",\n \"a\" : 1} ,2]").value();
  EXPECT_EQ(raw[0].text, "{\"b\": \"x \\\" y\",\n \"a\" : 1}");
  EXPECT_EQ(json::compact(raw), R"([{"b":"x \" y","a":1},2])");
  EXPECT_EQ(json::sorted_compact(raw), R"([{"a":1,"b":"x \" y"},2])");
}

TEST(Names, AreTextsOrObjectsWithNull) {
  expect_from_text<Order>({
      {R"("Shuffle")", R"("Shuffle")"},
      {R"({"Linear":null})", R"("Linear")"},
      {R"("linear")", "unknown variant `linear`, expected `Linear` or `Shuffle` at line 1 column 8"},
      {"5", "expected value at line 1 column 1"},
      {"{}", "expected value at line 1 column 2"},
      {R"({"Linear":1})", "invalid type: integer `1`, expected unit at line 1 column 11"},
      {R"({"Linear":null,"a":1})", "expected value at line 1 column 15"},
  });
  expect_from_tree<Order>({
      {R"({"Linear":null})", R"("Linear")"},
      {"5", "invalid type: integer `5`, expected string or map"},
      {"{}", "invalid value: map, expected map with a single key"},
      {R"({"Linear":null,"a":1})", "invalid value: map, expected map with a single key"},
  });
}

struct Trigger {
  std::uint32_t at = 0;
};
constexpr auto describe(As<Trigger>) { return variant_record("Event::Trigger", closed, member("at", &Trigger::at)); }
struct Call {
  std::string id;
  std::optional<Row> row;
};
constexpr auto describe(As<Call>) { return variant_tuple("Event::Call", &Call::id, &Call::row); }
struct Stop {};
struct Poll {};
constexpr auto describe(As<Poll>) { return unit; }

template <int Form>
struct Event : std::variant<Stop, Trigger, std::string, Call, Poll> {
  using variant::variant;
};
constexpr auto describe(As<Event<0>>) {
  return choice<Event<0>>("Event", external, "Stop", "Trigger", "Text", "Call", "Poll");
}
constexpr auto describe(As<Event<1>>) {
  return choice<Event<1>>("Event", adjacent("kind", "data"), "Stop", "Trigger", "Text", "Call", "Poll");
}

TEST(Choice, NamesItsVariantOutside) {
  const std::vector<Case> both{
      {R"("Stop")", R"("Stop")"},
      {R"({"Stop":null})", R"("Stop")"},
      {R"({"Trigger":{"at":1}})", R"({"Trigger":{"at":1}})"},
      {R"({"Trigger":[1]})", R"({"Trigger":{"at":1}})"},
      {R"({"Text":"t"})", R"({"Text":"t"})"},
      {R"({"Call":["a",null]})", R"({"Call":["a",null]})"},
      {R"({"Poll":null})", R"({"Poll":null})"},
  };
  expect_from_text<Event<0>>(both);
  expect_from_tree<Event<0>>(both);
  expect_from_tree<Event<0>>({
      {R"("Trigger")", "invalid type: unit variant, expected struct variant"},
      {R"("Text")", "invalid type: unit variant, expected newtype variant"},
      {R"("Poll")", "invalid type: unit variant, expected newtype variant"},
      {R"({"Poll":1})", "invalid type: integer `1`, expected unit"},
      {R"({"Trigger":5})", "invalid type: integer `5`, expected struct variant Event::Trigger"},
      {R"({"Trigger":[]})", "invalid length 0, expected struct variant Event::Trigger with 1 element"},
      {R"({"Call":{}})", "invalid type: map, expected tuple variant Event::Call"},
      {R"({"Call":["a"]})", "invalid length 1, expected tuple variant Event::Call with 2 elements"},
      {R"({"Call":["a",null,0]})", "invalid length 3, expected fewer elements in array"},
      {R"({"None":1})", "unknown variant `None`, expected one of `Stop`, `Trigger`, `Text`, `Call`, `Poll`"},
      {R"({"Stop":null,"Text":""})", "invalid value: map, expected map with a single key"},
  });
}

TEST(Choice, NamesItsVariantBeside) {
  const std::vector<Case> both{
      {R"({"kind":"Stop"})", R"({"kind":"Stop"})"},
      {R"({"kind":{"Stop":null},"data":null})", R"({"kind":"Stop"})"},
      {R"({"data":{"at":1},"kind":"Trigger"})", R"({"kind":"Trigger","data":{"at":1}})"},
      {R"(["Text","t"])", R"({"kind":"Text","data":"t"})"},
  };
  expect_from_text<Event<1>>(both);
  expect_from_tree<Event<1>>(both);
  expect_from_text<Event<1>>({
      {R"({"kind":"Stop","data":5})",
       "invalid type: integer `5`, expected unit variant Event::Stop at line 1 column 23"},
      {R"({"data":[1,2],"kind":"Trigger"})", "invalid length 2, expected 1 element in sequence at line 1 column 30"},
      {R"({"data":5,"data":5})", "duplicate field `data` at line 1 column 16"},
      {R"({"kind":2,"data":"t"})", "expected value at line 1 column 9"},
      {R"({"data":[5,],"kind":"Stop"})", "trailing comma at line 1 column 12"},
  });
  expect_from_tree<Event<1>>({
      {"{}", "missing field `kind`"},
      {R"({"kind":"Text"})", "missing field `data`"},
      {R"({"kind":"Stop","x":1})", "invalid value: string \"x\", expected \"kind\" or \"data\""},
      {"5", "invalid type: integer `5`, expected adjacently tagged enum Event"},
      {"[]", "invalid length 0, expected adjacently tagged enum Event"},
      {R"(["Stop"])", "invalid length 1, expected adjacently tagged enum Event"},
      {R"(["Stop",null,1])", "invalid length 3, expected fewer elements in array"},
      {R"([1,null])", "invalid type: integer `1`, expected variant identifier"},
  });
}

struct Outer : std::variant<Event<1>> {
  using variant::variant;
};
constexpr auto describe(As<Outer>) { return choice<Outer>("Outer", adjacent("kind", "data"), "Inner"); }

struct Remote : std::variant<Row, Stop> {
  using variant::variant;
};
constexpr auto describe(As<Remote>) { return choice<Remote>("Remote", internal("type"), "row", "stop"); }

TEST(Choice, NamesItsVariantInside) {
  const std::vector<Case> both{
      {R"({"type":"row","trackId":1})", R"({"type":"row","id":"fresh","trackId":1})"},
      {R"({"trackId":1,"type":"row"})", R"({"type":"row","id":"fresh","trackId":1})"},
      {R"({"type":0,"trackId":1})", R"({"type":"row","id":"fresh","trackId":1})"},
      {R"(["row","a",1])", R"({"type":"row","id":"a","trackId":1})"},
      {R"({"type":"stop","any":[{}]})", R"({"type":"stop"})"},
      {R"(["stop"])", R"({"type":"stop"})"},
  };
  expect_from_text<Remote>(both);
  expect_from_tree<Remote>(both);
  expect_from_text<Remote>({
      {R"({"trackId":1})", "missing field `type` at line 1 column 13"},
      {R"({"type":"stop","type":"stop"})", "duplicate field `type` at line 1 column 29"},
      {R"({"type":"row","x":1})", "unknown field `x`, expected `id` or `trackId` at line 1 column 20"},
      {R"({"type":"x","x":1)", "EOF while parsing an object at line 1 column 17"},
      {R"({"type":"x","x":1})", "unknown variant `x`, expected `row` or `stop` at line 1 column 18"},
      {R"({"type":2})", "invalid value: integer `2`, expected variant index 0 <= i < 2 at line 1 column 10"},
      {R"({"type":null})", "invalid type: null, expected variant identifier at line 1 column 13"},
      {R"("row")", "invalid type: string \"row\", expected internally tagged enum Remote at line 1 column 5"},
      {R"(["row","a",1,2])", "invalid length 3, expected 2 elements in sequence at line 1 column 15"},
      {R"(["stop",1])", "invalid length 1, expected 0 elements in sequence at line 1 column 10"},
  });
}

struct Priority : std::variant<std::int16_t, Order> {
  using variant::variant;
};
constexpr auto describe(As<Priority>) { return choice<Priority>("Prio", untagged, "Number", "Name"); }

TEST(Choice, CountsItsVariantsWhereTheyAreHeld) {
  // The content comes before its tag, so that what lies in it is held back.
  const std::string text = R"({"data":{"kind":2,"data":"t"},"kind":"Inner"})";
  EXPECT_EQ(from_text<Outer>(text), R"({"kind":"Inner","data":{"kind":"Text","data":"t"}})");
}

TEST(Choice, TriesItsVariantsInTurn) {
  expect_from_text<std::vector<Priority>>({
      {R"([32767,"Linear",{"Shuffle":null}])", R"([32767,"Linear","Shuffle"])"},
      {"[32768]", "data did not match any variant of untagged enum Prio at line 1 column 6"},
      {R"([{"Shuffle":tru}])", "expected ident at line 1 column 16"},
  });
}

struct Source {
  std::optional<std::string> name;
  Remote connection;
};
constexpr auto describe(As<Source>) {
  return record("Source", closed, member("name", &Source::name), flattened(&Source::connection));
}
struct Create {
  std::uint32_t prio = 0;
  Event<1> event;
};
constexpr auto describe(As<Create>) {
  return record("Create", closed, member("prio", &Create::prio), flattened(&Create::event));
}

TEST(Flattened, AChoiceStandsBesideTheOtherMembers) {
  expect_from_text<Source>({
      {R"({"trackId":1,"name":"n","type":"row"})", R"({"name":"n","type":"row","id":"fresh","trackId":1})"},
      {R"({"trackId":1})", "missing field `type` at line 1 column 13"},
      {R"({"type":"row","trackId":1,"x":1})", "unknown field `x` at line 1 column 32"},
  });
  expect_from_text<Create>({
      {R"({"data":{"at":5},"prio":1,"kind":"Trigger"})", R"({"prio":1,"kind":"Trigger","data":{"at":5}})"},
      {R"({"data":"t","prio":1,"kind":2})", R"({"prio":1,"kind":"Text","data":"t"})"},
      {R"({"kind":"Text","prio":1})", "missing field `data` at line 1 column 24"},
      {R"({"kind":"Trigger","data":[5],"prio":1})",
       "invalid type: sequence, expected struct variant Event::Trigger at line 1 column 38"},
      {R"({"kind":"Stop","kind":"Stop","prio":1})", "duplicate field `kind` at line 1 column 38"},
  });
}

struct Id {
  std::string text;
  auto operator<=>(const Id&) const = default;
};
constexpr auto describe(As<Id>) { return wrapped(&Id::text); }

struct Even {
  int half = 0;
  auto operator<=>(const Even&) const = default;
};
constexpr auto describe(As<Even>) {
  return text<Even>(
      "an even number",
      [](std::string_view s) -> std::expected<Even, std::string> {
        const int n = std::stoi(std::string(s));
        if (n % 2 == 0) return Even{n / 2};
        return std::unexpected("odd: " + std::string(s));
      },
      [](const Even& e) { return std::to_string(2 * e.half); });
}

struct Range {
  int from = 0;
  int to = 0;
};
struct RangeWire {
  int from = 0;
  std::optional<int> length;
};
constexpr auto describe(As<RangeWire>) {
  return record("Range", closed, member("from", &RangeWire::from), member("length", &RangeWire::length));
}
constexpr auto describe(As<Range>) {
  return through<Range, RangeWire>(
      [](RangeWire&& wire) -> std::expected<Range, std::string> {
        if (wire.length.value_or(1) < 1) return std::unexpected("empty range");
        return Range{wire.from, wire.from + wire.length.value_or(1)};
      },
      [](const Range& r) {
        return RangeWire{r.from, r.to - r.from};
      });
}

TEST(Hooks, GiveATypeAFormOfItsOwn) {
  expect_from_text<std::vector<Even>>({
      {R"(["4","-2"])", R"(["4","-2"])"},
      {R"(["3"])", "odd: 3 at line 1 column 4"},
      {"[4]", "invalid type: integer `4`, expected an even number at line 1 column 2"},
  });
  expect_from_text<Range>({
      {R"({"from":3})", R"({"from":3,"length":1})"},
      {R"({"from":3,"length":0})", "empty range at line 1 column 21"},
      {R"({"from":3,"x":0})", "unknown field `x`, expected `from` or `length` at line 1 column 13"},
  });
}

TEST(Maps, TakeAnyTextForAKeyAndTheLastOfTwins) {
  expect_from_text<std::map<Even, Row>>({
      {R"({"10":{"id":"a","trackId":1},"10":{"trackId":3}})", R"({"10":{"id":"fresh","trackId":3}})"},
  });
  expect_from_text<std::map<Even, std::vector<int>>>({
      {R"({"10":[1],"8":[2],"10":[3]})", R"({"8":[2],"10":[3]})"},
      {R"({"9":[2]})", "odd: 9 at line 1 column 4"},
      {"[]", "invalid type: sequence, expected a map at line 1 column 1"},
  });
  expect_from_text<std::map<Order, Id>>({{R"({"Shuffle":"b","Linear":"a"})", R"({"Linear":"a","Shuffle":"b"})"}});
  const std::map<Even, int> map{{{4}, 1}, {{5}, 2}};
  EXPECT_EQ(json::compact(map), R"({"8":1,"10":2})");
  EXPECT_EQ(json::sorted_compact(map), R"({"10":2,"8":1})");
  EXPECT_EQ(json::sorted_pretty(map), "{\n  \"10\": 2,\n  \"8\": 1\n}");
}

struct Tree {
  Id id;
  std::optional<std::unique_ptr<Tree>> left;
  std::vector<Tree> others;
  std::shared_ptr<const Order> order = std::make_shared<Order>();
  std::set<std::string> tags{"default"};
};
constexpr auto describe(As<Tree>) {
  return record("Tree", closed, member("id", &Tree::id), member("left", &Tree::left, omitted),
                member("others", &Tree::others, defaulted), member("order", &Tree::order, defaulted),
                member("tags", &Tree::tags, defaulted));
}

TEST(Record, MayHoldItself) {
  const std::string text = R"({"id":"a","left":{"id":"b","others":[{"id":"c","others":[],"order":"Linear","tags":[]}],)"
                           R"("order":"Shuffle","tags":["x","y"]},"others":[],"order":"Linear","tags":["default"]})";
  EXPECT_EQ(from_text<Tree>(text), text);
  EXPECT_EQ(from_text<Tree>(R"({"id":"a","tags":["z","z"]})"),
            R"({"id":"a","others":[],"order":"Linear","tags":["z"]})");
}

TEST(Output, HasThreeForms) {
  const auto track = json::read<Track>(R"({"filename":"f","duration":1,"title":"t"})").value();
  EXPECT_EQ(json::pretty(track),
            "{\n  \"filename\": \"f\",\n  \"title\": \"t\",\n  \"artist\": null,\n  \"duration\": 1\n}");
  EXPECT_EQ(json::sorted_compact(track), R"({"artist":null,"duration":1,"filename":"f","title":"t"})");
  EXPECT_EQ(json::compact(json::value(track)), json::sorted_compact(track));

  const std::map<std::string, std::vector<Value>> nested{{"a", {}}, {"b", {Object(), 1, Array{2, "x"}}}};
  const std::string pretty =
      "{\n  \"a\": [],\n  \"b\": [\n    {},\n    1,\n    [\n      2,\n      \"x\"\n    ]\n  ]\n}";
  EXPECT_EQ(json::pretty(nested), pretty);
  EXPECT_EQ(json::sorted_pretty(nested), pretty);
  EXPECT_EQ(json::pretty(json::value(nested)), pretty);
}

TEST(Pointer, NamesPartsOfRecordsAsOfTheirTrees) {
  const std::map<std::string, std::shared_ptr<const Site>> sites{
      {"a/b", std::make_shared<Site>(Site{.port = 1, .owner = "o", .rows = {{"x", 2}}})},
      {"c", std::make_shared<Site>()}};
  const Value tree = json::value(sites);
  for (const char* pointer : {"", "/a~1b", "/a~1b/rows", "/a~1b/rows/0/trackId", "/a~1b/rows/1", "/a~1b/name",
                              "/a~1b/name/x", "/a~1b/owner", "/c/owner", "/c/port/0", "/d", "a", "/"}) {
    const Value* const found = find(tree, pointer);
    EXPECT_EQ(compact_at(sites, pointer), found ? std::optional(compact(*found)) : std::nullopt) << pointer;
  }
}

}  // namespace
}  // namespace json::tests
