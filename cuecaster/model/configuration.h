// The scheduler's whole configuration, as it stands in its file, in API bodies and on the external broker:
//   json::read<SchedulerConfigFile>(text), json::read<SchedulerConf>(value), json::compact, json::pretty, json::value.
// Plain values: a configuration is copied or replaced as a whole. A configuration that reads can still be
// unusable: see validation.h.
#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "cuecaster/model/date_classification.h"
#include "cuecaster/model/event.h"
#include "json/json.h"

namespace cuecaster::model {

// One instance of a schedulable service that a schedule drives.
struct ApplyTo {
  std::string service;               // as in its capabilities topic: "trackvault"
  std::string schedulable_instance;  // "mainMusicPlayer"

  auto operator<=>(const ApplyTo&) const = default;
};
constexpr auto describe(json::As<ApplyTo>) {
  return json::record("ApplyTo", json::closed, json::member("service", &ApplyTo::service),
                      json::member("schedulableInstance", &ApplyTo::schedulable_instance));
}

struct ScheduleEntry {
  std::optional<DateClassification> if_date;             // takes part on these dates only
  std::optional<std::vector<std::string>> activity_ids;  // without them the entry schedules nothing
  std::optional<json::Index> default_index;              // into activity_ids: the activity that triggers name
  EntryEvents events;
  bool enabled = true;
};
constexpr auto describe(json::As<ScheduleEntry>) {
  return json::record("ScheduleEntry", json::closed, json::member("ifDate", &ScheduleEntry::if_date),
                      json::member("activityIds", &ScheduleEntry::activity_ids),
                      json::member("defaultIndex", &ScheduleEntry::default_index),
                      json::member("events", &ScheduleEntry::events),
                      json::member("enabled", &ScheduleEntry::enabled, json::defaulted));
}

struct Schedule {
  std::string nice_name;
  std::string owner;  // who manages it: "ZOACenter" for the center's music schedule
  bool enabled = false;
  std::set<ApplyTo> apply_to;
  std::map<std::string, ScheduleEntry> entries;  // by entry id
};
constexpr auto describe(json::As<Schedule>) {
  return json::record("Schedule", json::closed, json::member("niceName", &Schedule::nice_name),
                      json::member("owner", &Schedule::owner), json::member("enabled", &Schedule::enabled),
                      json::member("applyTo", &Schedule::apply_to), json::member("entries", &Schedule::entries));
}

struct SchedulerConf {
  DateClassifications date_classifications;
  std::map<std::string, Schedule> schedules;          // by schedule id
  std::uint32_t cloud_schedules_sequence_number = 0;  // of the last music schedule accepted from the center
  bool allow_api_calls_over_external_mqtt = false;
};
constexpr auto describe(json::As<SchedulerConf>) {
  using C = SchedulerConf;
  return json::record(
      "SchedulerConf", json::closed, json::member("dateClassifications", &C::date_classifications),
      json::member("schedules", &C::schedules),
      json::member("cloudSchedulesSequenceNumber", &C::cloud_schedules_sequence_number, json::defaulted),
      json::member("allowApiCallsOverExternalMqtt", &C::allow_api_calls_over_external_mqtt, json::defaulted));
}

struct SchedulerConfigFile {
  std::int64_t version = 6;  // kept as read and written back: only the upgrade looks at it
  SchedulerConf scheduler_config;
};
constexpr auto describe(json::As<SchedulerConfigFile>) {
  return json::record("SchedulerConfigFile", json::closed, json::member("version", &SchedulerConfigFile::version),
                      json::member("schedulerConfig", &SchedulerConfigFile::scheduler_config));
}

}  // namespace cuecaster::model
