#include "cuecaster/model/date_classification.h"
#include "fixture.h"

namespace cuecaster::model {

// The days from Monday, 2025-01-06 on for which the classification holds: "M.W...." or "RecursiveDefinition".
static std::string week_of(std::string_view classification, std::string_view table) {
  const auto named = from_json<DateClassifications>(table);
  const auto tested = from_json<DateClassification>(classification);
  DateClassifier classifier(named);
  std::string days;
  for (int i = 0; i < 7; ++i) {
    const Date date = Date(std::chrono::year(2025) / 1 / 6) + std::chrono::days(i);
    const auto holds = classifier.date_classification_holds(tested, date);
    if (!holds) return holds.error().reason;
    days += *holds ? "MTWTFSS"[i] : '.';
  }
  return days;
}

TEST(DateClassification, HoldsOnItsDays) {
  const struct {
    std::string_view classification, expected, table = "{}";
  } cases[] = {
      {R"({"dayOfTheWeek":{"inInterval":["Sat","Sun"]}})", ".....SS"},
      {R"({"dayOfTheWeek":{"inInterval":["Sun","Sat"]}})", "......."},
      {R"({"dayOfTheWeek":{"inWrappingInterval":["Sat","Mon"]}})", "M....SS"},
      {R"({"dayOfTheWeek":{"inWrappingInterval":["Tue","Thu"]}})", ".TWT..."},
      {R"({"date":{"inInterval":["2025-01-07","2025-01-08"]}})", ".TW...."},
      {R"({"dayOfTheMonth":{"inSet":[6,12]}})", "M.....S"},
      {R"({"all":[{"month":{"inWrappingInterval":[11,1]}},{"year":{"equals":2025}}]})", "MTWTFSS"},
      {R"({"any":[]})", "......."},
      {R"({"not":{"all":[]}})", "......."},
      {R"({"all":[{"matches":"a"},{"not":{"matches":"b"}}]})", "M......",
       R"({"a":{"any":[{"matches":"b"},{"dayOfTheWeek":{"equals":"Mon"}}]},"b":{"dayOfTheWeek":{"equals":"Tue"}}})"},
      {R"({"any":[{"month":{"equals":1}},{"matches":"missing"}]})", "MTWTFSS"},
      {R"({"any":[{"month":{"equals":2}},{"matches":"missing"}]})", "RecursiveDefinition"},
      {R"({"matches":"x"})", "RecursiveDefinition", R"({"x":{"matches":"x"}})"},
  };
  for (const auto& [classification, expected, table] : cases) {
    EXPECT_EQ(week_of(classification, table), expected) << classification;
  }
}

}  // namespace cuecaster::model
