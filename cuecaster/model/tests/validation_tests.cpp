#include "cuecaster/model/errors.h"
#include "cuecaster/model/validation.h"
#include "fixture.h"

namespace cuecaster::model {

namespace {

std::string verdict(const SchedulerConf& configuration) {
  const auto valid = validate(configuration);
  return valid ? "valid" : valid.error().reason + ": " + valid.error().message;
}

std::string entry(std::string_view events, std::string_view more = "") {
  return fmt::format(R"({{"s":{{"0":{{{}"events":{}}}}}}})", more, events);
}
std::string interval(std::string_view members) {
  return entry(fmt::format(R"({{"AbsoluteEvents":{{"e":{{"Interval":{{{}}}}}}}}})", members));
}
const std::string hours = R"("start":"08:00","end":"18:00",)";
const std::string nothing = R"({"AbsoluteEvents":{}})";

}  // namespace

TEST(Validation, RefusesWhatCannotBeComputed) {
  const struct {
    std::string schedules, classifications, expected;
  } cases[] = {
      {"{}", R"({"a":{"matches":"c"},"b":{"not":{"matches":"c"}},"c":{"any":[]}})", "valid"},
      {"{}", R"({"a":{"matches":"b"},"b":{"all":[{"matches":"a"}]}})",
       R"(RecursiveDefinition: Recusion at id a, keys visited: {"a", "b"} in resource dateClassifications.)"},
      {"{}", R"({"a":{"matches":"missing"}})",
       "ExistingIdRequired: The resource missing of type dateClassifications does not exist in the database."},
      {entry(nothing, R"("enabled":false,"ifDate":{"matches":"missing"},)"), "{}",
       "ExistingIdRequired: The resource missing of type dateClassifications does not exist in the database."},
      {entry(nothing, R"("activityIds":[],)"), "{}", "InvalidActivityId: activityId must not be empty."},
      {entry(nothing, R"("activityIds":["a",""],)"), "{}", "InvalidActivityId: activityId must not be empty."},
      {entry(R"({"RelativeEvents":{"relativeTo":"s"}})"), "{}",
       R"(RecursiveDefinition: Recusion at id s, keys visited: {"s"} in resource schedules.)"},
      {entry(R"({"RelativeEvents":{"relativeTo":"t"}})"), "{}",
       "ExistingIdRequired: The resource t of type schedules does not exist in the database."},
      {interval(R"("start":"08:00","end":"08:00")"), "{}", "valid"},
      {interval(R"("start":"18:00","end":"08:00")"), "{}",
       interval_end_time_before_start_time_error().reason + ": " + interval_end_time_before_start_time_error().message},
      {interval(hours + R"("triggerPeriodSeconds":600,"triggerDelaySeconds":600)"), "{}", "valid"},
      {interval(hours + R"("triggerPeriodSeconds":600,"triggerDelaySeconds":601)"), "{}",
       "IntegerOutOfRange: Out of range triggerDelaySeconds. Value 601 is not in interval [0, 600]"},
      {interval(hours + R"("triggerPeriodSeconds":0)"), "{}",
       "IntegerOutOfRange: Out of range triggerPeriodSeconds. Value 0 is not in interval [1, 4294967295]"},
      {interval(hours + R"("triggerDelaySeconds":0)"), "{}",
       "InvalidEventParameter: The event e in schedule entry 0 contains an invalid parameter triggerDelaySeconds."},
      {entry(R"({"RelativeEvents":{"relativeTo":"t","transform":{"Interval":{"triggerDelaySeconds":1}}}})"), "{}",
       "InvalidEventParameter: An event in schedule entry 0 contains an invalid parameter triggerDelaySeconds."},
  };
  for (const auto& [schedules, classifications, expected] : cases) {
    EXPECT_EQ(verdict(schedules_of(schedules, classifications)), expected) << schedules << classifications;
  }
}

// The longest chain decides, whatever the order in which ids are visited: here both ways round.
TEST(Validation, LongChainsAreRefusedLikeCircles) {
  const auto chain = [](int length, bool upwards) {
    std::string classifications = "{";
    for (int i = 0; i < length; ++i) {
      const int next = upwards ? i + 1 : i - 1;
      const std::string inner =
          next < 0 || next == length ? R"({"any":[]})" : fmt::format(R"({{"matches":"{}"}})", next + 1000);
      classifications += fmt::format(R"({}"{}":{})", i ? "," : "", i + 1000, inner);
    }
    return verdict(schedules_of("{}", classifications + "}")).substr(0, 5);
  };
  for (const bool upwards : {false, true}) {
    EXPECT_EQ(chain(longest_reference_chain, upwards), "valid");
    EXPECT_EQ(chain(longest_reference_chain + 1, upwards), "Recur");
    EXPECT_EQ(chain(20000, upwards), "Recur");
  }
}

TEST(Validation, ManyWaysToOneScheduleCostNoMoreThanOne) {
  std::string schedules = R"({"s0":{"0":{"events":{"AbsoluteEvents":{}}}})";
  for (int i = 1; i < 60; ++i) {
    schedules += fmt::format(R"(,"s{0}":{{"0":{{"events":{{"RelativeEvents":{{"relativeTo":"s{1}"}}}}}},)"
                             R"("1":{{"events":{{"RelativeEvents":{{"relativeTo":"s{1}"}}}}}}}})",
                             i, i - 1);
  }
  EXPECT_EQ(verdict(schedules_of(schedules + "}")), "valid");
}

}  // namespace cuecaster::model
