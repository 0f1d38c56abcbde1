// How the records travel: each text is read, then written again in compact form, or the reader's complaint.
#include <gtest/gtest.h>

#include "cuecaster/model/capabilities.h"
#include "cuecaster/model/computed_event.h"
#include "cuecaster/model/configuration.h"
#include "cuecaster/model/music_schedule.h"
#include "cuecaster/model/ongoing_state.h"
#include "cuecaster/model/time_source.h"

namespace cuecaster::model {

namespace {

template <class T>
std::string round_trip(std::string_view text) {
  const auto record = json::read<T>(text);
  return record ? json::compact(*record) : record.error().text;
}

struct Case {
  std::string (*round_trip)(std::string_view);
  std::string_view text, expected;
};

}  // namespace

TEST(Records, ReadAndWrite) {
  const Case cases[] = {
      {round_trip<Event>, R"({"Interval":{"start":"08:00","end":"09:30:15.5"}})",
       R"({"Interval":{"start":"08:00:00","end":"09:30:15.500","triggerPeriodSeconds":null,"triggerDelaySeconds":null}})"},
      {round_trip<Event>, R"({"Trigger":{}})", "missing field `at`"},
      {round_trip<Transform>, R"({"Trigger":{}})", R"({"Trigger":{"at":null}})"},
      {round_trip<Event>, R"({"Trigger":{"at":"12:00:00","note":"x"}})", "unknown field `note`, expected `at`"},
      {round_trip<Event>, R"({"Trigger":{"at":"25:00"}})", "input is out of range"},
      {round_trip<Event>, R"({"Interval":["08:00","09:00"]})",
       "invalid length 2, expected struct variant Event::Interval with 4 elements"},
      {round_trip<Event>, R"({"Bell":{}})", "unknown variant `Bell`, expected `Trigger` or `Interval`"},
      {round_trip<FlexibleTime>, R"({"AbsoluteTime":{"time":"12:00:00","note":"x"}})",
       R"({"AbsoluteTime":{"time":"12:00:00"}})"},
      {round_trip<FlexibleTime>, R"({"RelativeTime":{}})", R"({"RelativeTime":{"from":null,"offsetSeconds":0}})"},
      {round_trip<FlexibleTime>, R"({"RelativeTime":{"from":"start"}})",
       "unknown variant `start`, expected `Start` or `End`"},
      {round_trip<EntryEvents>, R"({"RelativeEvents":{"relativeTo":"s2"}})",
       R"({"RelativeEvents":{"relativeTo":"s2","transform":null}})"},

      {round_trip<DateClassification>, R"({"dayOfTheWeek":{"equals":"monday"}})",
       R"({"dayOfTheWeek":{"equals":"Mon"}})"},
      {round_trip<DateClassification>, R"({"dayOfTheMonth":{"inSet":[15,1,15]}})",
       R"({"dayOfTheMonth":{"inSet":[1,15]}})"},
      {round_trip<DateClassification>, R"({"month":{"inInterval":[3]}})",
       "invalid length 1, expected an array of length 2"},
      {round_trip<DateClassification>, R"({"year":{"equals":-1}})", "invalid value: integer `-1`, expected u32"},
      {round_trip<DateClassification>,
       R"({"all":[{"month":{"inInterval":[6,8]}},{"not":{"date":{"equals":"2025-08-15"}}},{"matches":"a"}]})",
       R"({"all":[{"month":{"inInterval":[6,8]}},{"not":{"date":{"equals":"2025-08-15"}}},{"matches":"a"}]})"},

      {round_trip<SchedulerConfigFile>, R"({"version":99,"schedulerConfig":{"dateClassifications":{},"schedules":{}}})",
       R"({"version":99,"schedulerConfig":{"dateClassifications":{},"schedules":{},"cloudSchedulesSequenceNumber":0,)"
       R"("allowApiCallsOverExternalMqtt":false}})"},
      {round_trip<SchedulerConf>, R"([{},{},4294967296])", "invalid value: integer `4294967296`, expected u32"},
      {round_trip<Schedule>, R"({"niceName":"n","enabled":true})", "missing field `owner`"},
      {round_trip<Schedule>,
       R"({"niceName":"n","owner":"o","enabled":true,"applyTo":[["b","1"],["a","2"],["b","1"]],"entries":{}})",
       R"({"niceName":"n","owner":"o","enabled":true,"applyTo":[{"service":"a","schedulableInstance":"2"},)"
       R"({"service":"b","schedulableInstance":"1"}],"entries":{}})"},
      {round_trip<ScheduleEntry>, R"({"events":{"AbsoluteEvents":{}}})",
       R"({"ifDate":null,"activityIds":null,"defaultIndex":null,"events":{"AbsoluteEvents":{}},"enabled":true})"},
      {round_trip<ScheduleEntry>, R"([null,["a"],0,{"AbsoluteEvents":{}}])",
       R"({"ifDate":null,"activityIds":["a"],"defaultIndex":0,"events":{"AbsoluteEvents":{}},"enabled":true})"},
      {round_trip<ScheduleEntry>, R"([null,null,null])",
       "invalid length 3, expected struct ScheduleEntry with 5 elements"},
      {round_trip<ScheduleEntry>, R"({"events":{"AbsoluteEvents":{}},"enabled":null})",
       "invalid type: null, expected a boolean"},

      {round_trip<SetMusicScheduleRequest>, R"({"sequenceNumber":4})", R"({"sequenceNumber":4,"musicSchedule":null})"},
      {round_trip<MusicSchedule>, R"({"id":"m","niceName":"n","activityIds":[],"offsetStartMinutes":-30})",
       "missing field `offsetEndMinutes`"},
      {round_trip<IncomingMusicIndex>, R"({"activityIndex":null,"x":1})", R"({"activityIndex":null})"},
      {round_trip<IncomingMusicIndex>, "[]", "invalid length 0, expected struct IncomingMusicIndex with 1 element"},

      {round_trip<TimeSource>, R"("SystemTime")", R"("SystemTime")"},
      {round_trip<TimeSource>, R"({"SystemTime":null})", R"("SystemTime")"},
      {round_trip<TimeSource>, R"("VirtualTime")", "invalid type: unit variant, expected newtype variant"},
      {round_trip<TimeSource>, R"({"VirtualTime":["2024-03-01T08:30:00.5",-1]})",
       R"({"VirtualTime":{"virtualNow":"2024-03-01T08:30:00.500","virtualSecondsPerRealSecond":-1}})"},
      {round_trip<TimeSource>, R"({"VirtualTime":["2024-03-01 08:30:00",1]})", "input contains invalid characters"},

      {round_trip<Capabilities>,
       R"({"schedulableInstances":{"p":{"x":[1]},"p":5},"intervalStates":{"i":{"type":{"webstream":null},)"
       R"("belongsTo":"p","owner":"o","url":"u","auth":{"password":"secret"}}},"triggerActions":{}})",
       R"({"schedulableInstances":{"p":{}},"intervalStates":{"i":{"niceName":null,"type":"webstream","belongsTo":"p",)"
       R"("owner":"o"}},"triggerActions":{}})"},
      {round_trip<Capabilities>, R"({"schedulableInstances":["a"]})", "invalid type: sequence, expected a map"},
      {round_trip<Capabilities>, R"([{},{}])", "invalid length 2, expected struct Capabilities with 3 elements"},
      {round_trip<Capabilities>, R"({"version":1})",
       "unknown field `version`, expected one of `schedulableInstances`, `intervalStates`, `triggerActions`"},

      {round_trip<IntermediateEvent>, R"({"scheduleId":"s"})",
       "unknown field `scheduleId`, expected one of `scheduleEntryId`, `start`, `end`, `triggerPeriodSeconds`, "
       "`triggerDelaySeconds`, `activityIds`, `defaultIndex`, `trace`, `actualStart`, `actualEnd`"},
      {round_trip<StateUpdate>, "[3]", R"({"activityIndex":3})"},
      {round_trip<StateUpdate>, R"({"x":0})", "unknown field `x`, expected `activityIndex`"},
  };
  for (const Case& c : cases) EXPECT_EQ(c.round_trip(c.text), c.expected) << c.text;
}

TEST(MusicSchedule, BecomesAScheduleAfterTheWorkingHours) {
  MusicSchedule music{"m", "Music", {"a"}, 0, -30, 35791394, std::nullopt};
  const auto schedule = schedule_from(music, true);
  ASSERT_TRUE(schedule);
  EXPECT_EQ(
      json::compact(*schedule),
      R"({"niceName":"Music","owner":"ZOACenter","enabled":true,"applyTo":[{"service":"trackvault",)"
      R"("schedulableInstance":"mainMusicPlayer"},{"service":"zuzov-idiz","schedulableInstance":)"
      R"("860b3050-7354-52a0-a47b-82dd500f558a"}],"entries":{"0":{"ifDate":null,"activityIds":["a"],)"
      R"("defaultIndex":0,"events":{"RelativeEvents":{"relativeTo":"workingHours","transform":{"Interval":)"
      R"({"start":{"RelativeTime":{"from":null,"offsetSeconds":-1800}},"end":{"RelativeTime":{"from":null,)"
      R"("offsetSeconds":2147483640}},"triggerPeriodSeconds":null,"triggerDelaySeconds":null}}}},"enabled":true}}})");

  music.offset_end_minutes = 35791395;
  EXPECT_EQ(schedule_from(music, true).error().reason, "IntegerOutOfRange");
}

TEST(OngoingState, ActivitiesTakeTheirDataFromTheServices) {
  CapabilitiesByService services;
  services["trackvault"].interval_states["a"] = {"Radio", IntervalStateType::webstream, "mainMusicPlayer", "shop"};
  OngoingState state;
  state.activities = {describe_activity("a", services), describe_activity("b", services)};
  EXPECT_EQ(json::compact(state),
            R"({"scheduleId":null,"scheduleEntryId":null,"activities":[{"activityId":"a","type":"webstream",)"
            R"("niceName":"Radio","owner":"shop"},{"activityId":"b","type":"unknown","niceName":null,"owner":null}],)"
            R"("activityIndex":null})");
}

}  // namespace cuecaster::model
