#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

#include "base/tests/support.h"
#include "trackvault/storage/subsystems/database/server_report.h"

namespace trackvault::storage::subsystems::database {
namespace {

namespace fs = std::filesystem;

class ServerReportTest : public ::testing::Test {
 protected:
  void write(const std::string& file, std::string_view text) { std::ofstream(folder + file) << text; }
  std::string report() const { return server_report({folder + "settings.json", folder + "db.json", folder}); }

  const base::TemporaryDirectory temporary;
  const std::string folder = temporary / "";
};

TEST_F(ServerReportTest, SaysThatThereIsNoSite) {
  EXPECT_EQ(report(), R"(
----- Trackvault storage settings -----

settings.json unavailable, it might be because an audio site has not been created.

Database unavailable, it might be because an audio site has not been created.
)");
}

TEST_F(ServerReportTest, ShowsTheContentWithoutPasswords) {
  write("settings.json", R"({"storage_location":"Internal"})");
  write("db.json", R"({"version":6,"players":{"b":{},"a":{}},"triggerActions":{
      "slot":{"clientData":{},"action":{"PlayTracklistSlotThenPause":["music",2]}}},
    "tracklists":{"music":{"tags":{"Specific":["music"]},"library":true,"rows":[],"defaultOrder":"Linear"}},
    "tracks":{"6f2ba2ae-ea61-5198-b324-1ac5092b91c5":{"filename":"a.mp3","tags":{"Specific":["x","y"]},"duration":7,"signature":"s"}},
    "streams":{"6f2ba2ae-ea61-5198-b324-1ac5092b91c5":{"url":"http://me:secret@host","clientData":null,"auth":["me","secret"],
      "proxy":{"kind":"OverrideSpecific","data":["http://me:secret@proxy",["me","secret"]]}}},
    "allowApiCallsOverExternalMqtt":false})");
  write("a_state.json",
        R"({"status":"Playing","current":{"kind":"Track","startedTime":"14:03:07","schedulingReason":null,
    "data":{"row":["00000000-0000-0000-0000-000000000001","00000000-0000-0000-0000-000000000002"]}}})");
  write("tracks_status.json", R"({"6f2ba2ae-ea61-5198-b324-1ac5092b91c5":{"available":true}})");
  const std::chrono::sys_time<std::chrono::nanoseconds> day = std::chrono::sys_days(std::chrono::year(2025) / 3 / 1);
  const fs::file_time_type time = std::chrono::file_clock::from_sys(day);
  for (const char* file : {"a_state.json", "tracks_status.json"}) fs::last_write_time(folder + file, time);

  const std::string text = report();
  EXPECT_EQ(text.find("secret"), std::string::npos);
  const std::size_t state = text.find("----- Trackvault state");
  const std::size_t database = text.find("----- Trackvault database");
  EXPECT_EQ(text.substr(state, database - state), R"(----- Trackvault state -----

State of a as of 2025-03-01 00:00
 The a is playing a TrackId (provided it has a zone to play in)
 Content with TrackId: 00000000-0000-0000-0000-000000000002 is currently playing


State data unavailable. Error: No such file or directory

)");
  EXPECT_EQ(text.substr(text.find("----- Trackvault content")), R"(----- Trackvault content -----

Tracks (availability data updated 2025-03-01 00:00)

 Track id                              Available  Title                    Artist                    Library  File name  Duration 
 6f2ba2ae-ea61-5198-b324-1ac5092b91c5  true       No title data available  No artist data available  x y      a.mp3      7 

Streams

 UUID                                  Name                URL           Authentication (yes/no)  Owner  Proxy 
 6f2ba2ae-ea61-5198-b324-1ac5092b91c5  Error reading name  http://host/  Yes                             Specific proxy 

Playlists

 Playlist id  Name           Default order 
 music        Music library  Linear 

Advertisement slots

 UUID  Playlist id  Number of tracks  Order 
 slot  music        2                  

There are no announcement slots in the database


)");
}

}  // namespace
}  // namespace trackvault::storage::subsystems::database
