// What the program does with files when it runs alone: the upgrade and the server report.
#include <fstream>

#include "audio_common/uuid.h"
#include "cuecaster/engine/compute_events.h"
#include "cuecaster/engine/server_report.h"
#include "cuecaster/engine/upgrade.h"
#include "fixture.h"

namespace cuecaster::engine {

namespace {

class Files : public testing::Test {
 protected:
  static void write(const std::string& path, std::string_view text) { std::ofstream(path) << text; }
  static std::string read(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  const base::TemporaryDirectory directory;
  const std::string configuration = directory / "config.json", agenda = directory / "agenda.json";
};

}  // namespace

TEST_F(Files, EveryOlderFormatIsUpgraded) {
  const struct {
    std::string before, after;  // after is empty: refused, and the file as it was
  } cases[] = {
      {R"({"dateClassifications":{"d":{"year":null,"month":{"equals":1}}},"schedules":{
           "backgroundMusicSchedule":{"applyTo":[{"service":"zuzov-idiz","schedulableInstance":"adContentZone"},
                                                 {"service":"zuzov-idiz","schedulableInstance":"hall"},
                                                 {"service":"other","schedulableInstance":"hall"}],
             "entries":{"e":{"activityId":"A","events":{"AbsoluteEvents":{}},"ifDate":{"year":null}}}},
           "s":{"applyTo":[],"entries":{
             "e":{"activityId":null,"events":{"RelativeEvents":{"relativeTo":"backgroundMusicSchedule"}}}}}}})",
       R"({"schedulerConfig":{"dateClassifications":{"d":{"month":{"equals":1}}},"schedules":{)"
       R"("986427db-b6ff-5bcb-9d95-7456a842e7db":{"applyTo":[)"
       R"({"schedulableInstance":"HALL","service":"zuzov-idiz"},{"schedulableInstance":"hall","service":"other"}],)"
       R"("enabled":true,"entries":{"e":{"activityIds":["A"],"defaultIndex":0,"events":{"AbsoluteEvents":{}},)"
       R"("ifDate":{}}},"niceName":"","owner":"ZOADezu"},)"
       R"("s":{"applyTo":[],"enabled":true,"entries":{"e":{"activityIds":null,"defaultIndex":null,)"
       R"("events":{"RelativeEvents":{"relativeTo":"986427db-b6ff-5bcb-9d95-7456a842e7db"}},"ifDate":null}},)"
       R"("niceName":"","owner":"ZOADezu"}}},"version":6})"},
      {R"({"version": 6, "schedulerConfig": 1})", R"({"version": 6, "schedulerConfig": 1})"},
      {R"({"version":7})", ""},
      {R"({"version":5,"schedulerConfig":{"schedules":{"s":{"entries":{"e":{}}}}}})", ""},
      {R"({"schedules":{}})", ""},
      {"{", ""},
  };
  const auto zone = text(
      audio_common::named_uuid(audio_common::named_uuid({}, "v1-string-zone-id-to-v2-destination-conf-uuid"), "hall"));
  for (auto [before, after] : cases) {
    write(configuration, before);
    const auto upgraded = upgrade_configuration(configuration);
    EXPECT_EQ(upgraded.has_value(), !after.empty()) << before << "\n" << (upgraded ? "" : upgraded.error());
    if (const auto name = after.find("HALL"); name != after.npos) after.replace(name, 4, zone);
    EXPECT_EQ(read(configuration), after.empty() ? before : after);
  }
  std::filesystem::remove(configuration);
  EXPECT_TRUE(upgrade_configuration(configuration));
  EXPECT_FALSE(std::filesystem::exists(configuration));
}

TEST_F(Files, TheServerReportShowsTheWeek) {
  EXPECT_EQ(server_report(configuration, agenda),
            "\n----- Cuecaster -----\n\n"
            "Something went wrong reading configuration file, an audio site might not have been created\n");

  model::SchedulerConfigFile file;
  file.scheduler_config = schedules_of(R"({
    "gongs": {"e": {"activityIds": ["gong"], "defaultIndex": 0, "ifDate": {"dayOfTheWeek": {"equals": "Mon"}},
      "events": {"AbsoluteEvents": {"e": {"Trigger": {"at": "08:00"}}}}}},
    "workingHours": {"Monday": {"enabled": false, "events": {
      "AbsoluteEvents": {"e": {"Interval": {"start": "08:00", "end": "20:00"}}}}}}})");
  file.scheduler_config.schedules["gongs"].apply_to = {{"trackvault", "announcementPlayer"}};
  write(configuration, json::compact(file));
  const std::string hours =
      "\n----- Cuecaster opening hours -----\n\n"
      " Day     Start     End       Enabled \n"
      " Monday  08:00:00  20:00:00  false   \n"
      "\n----- Cuecaster configuration -----\n\n" +
      json::pretty(file.scheduler_config) + "\n";
  EXPECT_EQ(server_report(configuration, agenda),
            "\n----- Cuecaster agenda -----\n\n"
            "Something went wrong reading the agenda file: No such file or directory\n" +
                hours);

  write_agenda(file.scheduler_config, Date(std::chrono::year(2025) / 3 / 5), agenda);
  EXPECT_EQ(server_report(configuration, agenda),
            "\n----- Cuecaster agenda -----\n\n"
            "Announcements schedule\n\n"
            " UUID  Day  Start    \n"
            " gong  Mon  08:00:00 \n"
            "The advertisement schedule is empty\n"
            "The background music schedule is empty\n" +
                hours);
}

}  // namespace cuecaster::engine
