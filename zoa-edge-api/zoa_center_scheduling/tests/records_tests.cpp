// What is read and written, and what only computes.
#include <gmock/gmock.h>
#include <regex>

#include "audio_common/tests/manual_clock.h"
#include "audio_common/tests/support.h"
#include "zoa-edge-api/zoa_center_scheduling/conversion.h"
#include "zoa-edge-api/zoa_center_scheduling/layer2_rpc.h"

namespace zoa_edge_api::zoa_center_scheduling {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// "#a" stands for the UUID that ends in that digit, "#" for a fresh one.
std::string with_ids(const std::string& text) {
  return std::regex_replace(text, std::regex("#([a-f])"), "00000000-0000-0000-0000-00000000000$1");
}
std::string without_ids(const std::string& text) {
  const std::string known = std::regex_replace(text, std::regex("00000000-0000-0000-0000-00000000000"), "#");
  return std::regex_replace(known, std::regex("[0-9a-f]{8}-[-0-9a-f]{27}"), "#");
}

// The document with these members in the place of its own.
Result<Installation> convert_with(const std::string& members) {
  auto document = *json::read<json::Value>(with_ids(R"({"id":"#a","niceName":"Spots","category":"Announcements",
    "version":3,"relativeOneshotEntries":[],"relativeIntervalEntries":[],"absoluteOneshotEntries":[],
    "absoluteIntervalEntries":[],"playlists":{},
    "library":{"id":"#b","niceName":"All","tracks":[{"trackId":"#c","filename":"c.mp3","sizeBytes":5}]}})"));
  const auto others = *json::read<json::Value>(with_ids("{" + members + "}"));
  for (const auto& [key, value] : *others.object()) document.object()->set(key, value);
  const auto schedule = json::read<CenterSchedule>(document);
  if (!schedule) return fail(Kind::InvalidCenterSchedule, schedule.error().message());
  return convert(*audio_common::parse_uuid(with_ids("#a")), *schedule);
}

TEST(Conversion, MakesTracksAndTracklists) {
  const auto made = convert_with(R"("playlists":{"#d":["Some","Shuffle",["#c"]]},
    "library":["#b","All",[["#c","old.mp3",1,null,null,null],["#c","c.mp3",5,"Band",1500,"Song"]]])");
  ASSERT_TRUE(made) << made.error().message;
  EXPECT_EQ(without_ids(made->content),
            R"({"tracks":{"#c":{"filename":"c.mp3","tags":{"Specific":["#b"]},"signature":null,"sizeBytes":5,)"
            R"("title":"Song","artist":"Band","album":null,"duration":1500,"clientData":{},"broken":false}},)"
            R"("tracklists":{"#b":{"tags":{"Specific":["#b"]},"library":true,"clientData":{},)"
            R"("rows":[{"id":"#","trackId":"#c"},{"id":"#","trackId":"#c"}],"defaultOrder":"Linear",)"
            R"("owner":"ZOACenter","niceName":"All"},"#d":{"tags":{"Specific":["#b"]},"library":false,)"
            R"("clientData":{},"rows":[{"id":"#","trackId":"#c"}],"defaultOrder":"Shuffle","owner":"ZOACenter",)"
            R"("niceName":"Some"}},"trigger_actions":{}})");
  EXPECT_EQ(made->schedule, R"({"niceName":"Spots","owner":"ZOACenter","enabled":false,"applyTo":[{"service":)"
                            R"("trackvault","schedulableInstance":"announcementPlayer"}],"entries":{}})");
}

TEST(Conversion, MakesAnActionAndAnEntryOfEachEntry) {
  const std::string slot = R"({"PlayTracklistSlotThenPause":{"id":"#b","numberOfTracks":2}})";
  const std::string once = R"({"QueueAndSetPlaying":{"newRows":[{"id":"#","trackId":"#c"}],"target":{"kind":"Last"}}})";
  const struct {
    std::string entry, action, events;
  } cases[] = {
      {R"("relativeIntervalEntries":[["#b",-60,3600,2,"tue",900]])", slot,
       R"({"RelativeEvents":{"relativeTo":"workingHours","transform":{"Interval":{"start":{"RelativeTime":)"
       R"({"from":null,"offsetSeconds":-60}},"end":{"RelativeTime":{"from":null,"offsetSeconds":3600}},)"
       R"("triggerPeriodSeconds":900,"triggerDelaySeconds":null}}}})"},
      {R"("absoluteIntervalEntries":[["#b","8:00","17:30",2,"TUESDAY",900,899]])", slot,
       R"({"AbsoluteEvents":{"onlyOne":{"Interval":{"start":"08:00:00","end":"17:30:00",)"
       R"("triggerPeriodSeconds":900,"triggerDelaySeconds":899}}}})"},
      {R"("relativeOneshotEntries":[["#c",-300,"End","Tue"]])", once,
       R"({"RelativeEvents":{"relativeTo":"workingHours","transform":{"Trigger":{"at":{"RelativeTime":)"
       R"({"from":"End","offsetSeconds":-300}}}}}})"},
      {R"("absoluteOneshotEntries":[["#c","8:00","Tue"]])", once,
       R"({"AbsoluteEvents":{"0":{"Trigger":{"at":"08:00:00"}}}})"},
  };
  for (const auto& c : cases) {
    const auto made = convert_with(c.entry);
    ASSERT_TRUE(made) << made.error().message;
    EXPECT_THAT(without_ids(made->content),
                HasSubstr(R"("trigger_actions":{"#":{"clientData":{},"action":)" + c.action + "}}"));
    EXPECT_THAT(without_ids(made->schedule),
                HasSubstr(R"("entries":{"#":{"ifDate":{"dayOfTheWeek":{"equals":"Tue"}},"activityIds":["#"],)"
                          R"("defaultIndex":0,"events":)" +
                          c.events + R"(,"enabled":true}})"));
    const std::string action = text(made->data.trigger_actions.at(0));
    EXPECT_THAT(made->content, HasSubstr(action));
    EXPECT_THAT(made->schedule, HasSubstr(action));
  }
}

TEST(Conversion, RefusesWithTheFirstFault) {
  const std::string late = R"("absoluteIntervalEntries":[["#b","8:00","9:00",1,"Mon",60,60]])";
  const std::pair<std::string, std::string> cases[] = {
      {R"("id":"#f",)" + late, "Id in downloaded schedule #f does not match the one from the request #a"},
      {R"("relativeIntervalEntries":[["#b",0,0,1,"Mon",0]],)" + late, "slotPeriodSeconds must not be 0"},
      {late, "slotDelaySeconds must be strictly less than slotPeriodSeconds"},
      {R"("playlists":{"#d":["Some","Linear",["#c","#e"]]})", "TrackId #e exists in playlist Some but not in library."},
      {R"("relativeIntervalEntries":[["music",0,0,1,"Mon",1]])", "UUID parsing failed: "},
      {R"("relativeIntervalEntries":[["#b",0,0,1,"Mon"]])", "invalid length 5, expected struct RelativeIntervalEntry"},
  };
  for (const auto& [members, message] : cases) {
    const auto made = convert_with(members);
    ASSERT_FALSE(made) << members;
    EXPECT_THAT(without_ids(made.error().message), StartsWith(message));
  }
}

TEST(Db, IsReadInEveryFormAndWrittenInOne) {
  const std::pair<std::string, std::string> cases[] = {
      {R"([7,{"#a":{"state":{"Done":[]},"x":1,"schedule":["music",["urn:uuid:#b"]]},"#c":{"state":{"Deleting":{}}}}])",
       R"({"version":7,"schedules":{"#a":{"schedule":{"library":"6f2ba2ae-ea61-5198-b324-1ac5092b91c5",)"
       R"("trigger_actions":["#b"]},"state":{"Done":{}}},"#c":{"schedule":null,"state":{"Deleting":{}}}}})"},
      {R"([1,{"#a":[["#b",[]],{"Done":{}}],"#a":{"state":{"Downloading":{"x":1}}}}])",
       R"({"version":1,"schedules":{"#a":{"schedule":null,"state":{"Downloading":{}}}}})"},
      {R"([1,{"#a":{"state":"Done"}}])", "invalid type: unit variant, expected struct variant"},
      {R"([1,{"#a":[["Music",[]],{"Done":{}}]}])", "TracklistId was not one of the special allowed"},
  };
  for (const auto& [file, again] : cases) {
    const auto db = json::read<Db>(with_ids(file));
    EXPECT_THAT(db ? json::compact(*db) : db.error().message(), StartsWith(with_ids(again)));
  }
}

TEST(Rpc, EachStepOfReadingHasItsOwnAnswer) {
  const auto refusal = [](std::string topic, std::string context, std::string reason) {
    return topic + R"( {"timestamp":1500,"apiVersion":"1.0.0","mqttReturnTopic":null,"mqttAckTopic":null,"message":)" +
           R"({"ErrorResponse":{"context":)" + context + R"(,"data":{"domain":"InvalidParameters","reason":")" +
           reason + R"(","message":")";
  };
  const std::string transport = "site/s/error/transport-protocol-violation",
                    rpc = "site/s/error/rpc-protocol-violation";
  const std::pair<std::string, std::string> cases[] = {
      {R"([-1,"","back","ack",{}])", refusal(transport, "null", "TransportParseError")},
      {R"([0,"","back","ack",{}] x)", refusal(transport, "null", "TransportParseError")},
      {R"([0,"","back","ack","Request"])", refusal("back", "null", "RpcParseError")},
      {R"([0,"",null,"ack",{"Request":{"method":1}}])", refusal(rpc, "null", "RpcParseError")},
      {R"([0,"",null,"ack",{"Request":["c",1]}])", refusal(rpc, R"("c")", "TransportUnableToReply")},
      {R"([0,"","back","ack",{"Request":["c","GetCenterScheduleStates"]}])",
       refusal("back", R"("c")", "ApplicationParseError")},
      {R"([0,"","back","ack",{"Request":["c",{"CreateCenterSchedule":["abc","u"]}]}])",
       refusal("back", R"("c")", "ApplicationParseError")},
      {R"([0,"","back","ack",{"Request":["c",{"DeleteCenterSchedule":["abc"]}]}])", "a request"},
      {R"([0,"9","back",null,{"Request":["c",{"GetCenterScheduleStates":[]}]}])", "a request"},
      {R"([0,"","back","ack",{"ErrorResponse":{"data":1}}])", "ignored"},
  };
  audio_common::asio::io_context io(1);
  const audio_common::ManualClock clock(io.get_executor(), audio_common::Clock::Wall(std::chrono::milliseconds(1500)));
  OutgoingQueue outgoing(io.get_executor(), 1);
  const std::string site = "s";
  for (const auto& [payload, outcome] : cases) {
    ReplyContext reply{outgoing, site, clock};
    const auto method = handle_incoming(payload, reply);
    if (!method) send(reply, method.error());
    const auto sent = outgoing.try_receive();
    EXPECT_THAT(sent ? sent->topic + " " + sent->payload : *method ? "a request" : "ignored", StartsWith(outcome));
  }
}

}  // namespace
}  // namespace zoa_edge_api::zoa_center_scheduling
