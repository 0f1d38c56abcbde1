// Named yes-or-no tests on a calendar date: "weekdays in summer", "public holidays". A schedule entry may
// carry one as its condition. In the configuration's file:
//   {"all":[{"dayOfTheWeek":{"inInterval":["Mon","Fri"]}},{"not":{"matches":"holidays"}}]}
// Plain values, owned by the configuration.
#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

#include "audio_common/api_error.h"
#include "audio_common/calendar.h"
#include "cuecaster/model/date_test.h"
#include "json/json.h"

namespace cuecaster::model {

using audio_common::ApiError;
using audio_common::Date;
using audio_common::Weekday;

struct DateClassification;

struct OnDate {
  DateTest<Date> test;
};
struct OnDayOfTheMonth {
  DateTest<std::int32_t> test;
};
struct InMonth {
  DateTest<std::uint32_t> test;
};
struct InYear {
  DateTest<std::uint32_t> test;
};
struct OnDayOfTheWeek {
  DateTest<Weekday> test;
};
struct Not {
  std::shared_ptr<const DateClassification> inner;  // never null
};
struct Any {
  std::vector<DateClassification> elements;  // an empty list never holds
};
struct All {
  std::vector<DateClassification> elements;  // an empty list always holds
};
struct Matches {
  std::string id;  // of another classification in the configuration
};

struct DateClassification
    : std::variant<OnDate, OnDayOfTheMonth, InMonth, InYear, OnDayOfTheWeek, Not, Any, All, Matches> {
  using DateClassification::variant::variant;
};
using DateClassifications = std::map<std::string, DateClassification>;

constexpr auto describe(json::As<OnDate>) { return json::wrapped(&OnDate::test); }
constexpr auto describe(json::As<OnDayOfTheMonth>) { return json::wrapped(&OnDayOfTheMonth::test); }
constexpr auto describe(json::As<InMonth>) { return json::wrapped(&InMonth::test); }
constexpr auto describe(json::As<InYear>) { return json::wrapped(&InYear::test); }
constexpr auto describe(json::As<OnDayOfTheWeek>) { return json::wrapped(&OnDayOfTheWeek::test); }
constexpr auto describe(json::As<Not>) { return json::wrapped(&Not::inner); }
constexpr auto describe(json::As<Any>) { return json::wrapped(&Any::elements); }
constexpr auto describe(json::As<All>) { return json::wrapped(&All::elements); }
constexpr auto describe(json::As<Matches>) { return json::wrapped(&Matches::id); }
constexpr auto describe(json::As<DateClassification>) {
  return json::choice<DateClassification>("DateClassification", json::external, "date", "dayOfTheMonth", "month",
                                          "year", "dayOfTheWeek", "not", "any", "all", "matches");
}

// Evaluates classifications for one date after another. What a name stands for is worked out once a date,
// however many entries use it. The table must outlive this and stay as it is.
class DateClassifier {
 public:
  explicit DateClassifier(const DateClassifications& table) : table_(table) {}

  // Fails only on `matches` with an id that is missing or that leads back to itself; an accepted
  // configuration has neither.
  std::expected<bool, ApiError> date_classification_holds(const DateClassification& classification, Date date);

 private:
  enum class Known : std::uint8_t { being_evaluated, holds, does_not };

  std::expected<bool, ApiError> holds(const DateClassification& classification);
  std::expected<bool, ApiError> one_is(bool wanted, const std::vector<DateClassification>& elements);
  std::expected<bool, ApiError> named_holds(const std::string& id);

  const DateClassifications& table_;
  Date date_;
  std::unordered_map<std::string_view, Known> named_;  // for date_
  std::size_t chain_ = 0;                              // names being evaluated
};

}  // namespace cuecaster::model
