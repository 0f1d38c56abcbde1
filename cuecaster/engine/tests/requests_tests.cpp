// What the API answers, and what a change does to the configuration, its file and the watching clients.
#include <fstream>

#include "cuecaster/engine/web_server.h"
#include "fixture.h"
#include "http/tests/staying_caller.h"
#include "http/tests/support.h"

namespace cuecaster::engine {

namespace {

constexpr std::string_view ok = R"({"status":"ok"})";

constexpr std::string_view shop = R"({
  "hours": {"day": {"activityIds": ["open"], "defaultIndex": 0, "events": {
    "AbsoluteEvents": {"e": {"Interval": {"start": "08:00", "end": "20:00"}}}}}},
  "a/b": {"0": {"activityIds": ["gong"], "defaultIndex": 0, "events": {
    "AbsoluteEvents": {"e": {"Trigger": {"at": "12:00"}}}}}}})";

std::string read_file(const std::string& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

class Requests : public testing::Test {
 protected:
  Requests() { scheduler.context().clients[0].sender = watcher; }
  // The configuration as a client is told it.
  json::Value configuration() { return from_json<json::Value>(scheduler.call("get", "configuration")); }

  Scheduler scheduler{"2025-03-01T08:30", schedules_of(shop)};
  std::shared_ptr<Watcher> watcher = std::make_shared<Watcher>();
};

}  // namespace

TEST_F(Requests, JsonRpcCallsAreAnswered) {
  const std::string none = R"({"niceName":"","owner":"","enabled":false,"applyTo":[],"entries":{}})";
  const std::string events = "compute/schedules/a~b,hours/date/2025-03-01/days/";
  const struct {
    std::string method, path, body, expected;
  } cases[] = {
      {"get", "configuration/", "null", json::compact(configuration())},
      {"get", "configuration/schedules/a~1b/niceName", "null", R"("a/b")"},
      {"get", "configuration/schedules/a/b", "null", "JsonPointerDoesNotExist"},
      {"set", "configuration/schedules/new~1one", none, std::string(ok)},
      {"get", "configuration/schedules/new~1one/enabled", "null", "false"},
      {"merge", "configuration/schedules/new~1one", R"({"enabled":true})", std::string(ok)},
      {"get", "configuration/schedules/new~1one/enabled", "null", "true"},
      {"merge", "configuration/schedules/new~1one", R"({"owner":null})", "MissingField"},
      {"remove", "configuration/schedules/new~1one", "null", std::string(ok)},
      {"remove", "configuration/schedules/new~1one", "null", std::string(ok)},
      {"remove", "configuration/schedules/none/x", "null", "JsonPointerDoesNotExist"},
      {"remove", "configuration", "null", "SyntacticallyInvalidJsonPointer"},
      {"set", "configuration/schedules/hours/entries/day/x/y", "1", "UnknownField"},
      {"get", "capabilities", "null", "{}"},
      {"get", "state/ongoing/x", "null", "UnsupportedMethod"},
      {"merge", "state/ongoing/x", "{}", "UnknownResourceType"},
      {"get", "compute/schedules/none/date/today/days/1/events", "null", "ExistingIdRequired"},
      {"get", "compute/schedules/hours/date/tomorrow/days/1/events", "null", "PathParameterParseError"},
      {"get", "compute/schedules/hours/date/today/days/x/events", "null", "PathParameterParseError"},
      {"get", "compute/schedules/1,2,3,4,5,6,7,8,9,10,11/date/today/days/1/events", "null", "IntegerOutOfRange"},
      {"get", "compute/schedules/hours/date/today/days/32/events", "null", "IntegerOutOfRange"},
      {"set", "compute/schedules/hours/date/today/days/1/events", "null", "UnsupportedMethod"},
      {"get", "compute/schedules/hours/date/2025-03-01/days/1/events", "null",
       R"([{"activityIds":["open"],"actualEnd":"2025-03-01T20:00:00","actualStart":"2025-03-01T08:00:00",)"
       R"("defaultIndex":0,"end":"2025-03-01T20:00:00","start":"2025-03-01T08:00:00",)"
       R"("trace":["/configuration/schedules/hours/entries/day/events/AbsoluteEvents/e"],)"
       R"("triggerDelaySeconds":null,"triggerPeriodSeconds":null}])"},
  };
  for (const auto& [method, path, body, expected] : cases) {
    EXPECT_EQ(scheduler.call(method, path, body), expected) << method << " " << path;
  }
}

TEST_F(Requests, AChangeIsSavedAndTold) {
  EXPECT_EQ(scheduler.call("subscribe", "compute/schedules/hours/date/today/days/1/events"),
            R"({"status":"subscribed"})");
  EXPECT_EQ(scheduler.call("subscribe", "compute/schedules/hours/date/today/days/1/events"), "AlreadySubscribed");
  EXPECT_EQ(scheduler.call("unsubscribe", "compute/schedules/hours/date/today/days/2/events"), "NotSubscribed");
  EXPECT_EQ(watcher->texts.size(), 1u);
  EXPECT_EQ(scheduler.call("set", "configuration/schedules/hours/niceName", R"("Open")"), ok);

  ASSERT_EQ(watcher->texts.size(), 2u);
  std::string paths;
  for (const json::Value& part : *watcher->texts[1].array())
    paths += *part.find("params")->find("path")->string() + " ";
  EXPECT_EQ(paths, "configuration/schedules/hours/niceName compute/schedules/hours/date/today/days/1/events " +
                       ongoing_state_path + " ");
  const auto file = from_json<json::Value>(read_file(scheduler.context().configuration_file));
  EXPECT_EQ(*file.find("schedulerConfig"), configuration());

  // What can't be saved isn't there either.
  std::filesystem::remove_all(scheduler.directory());
  EXPECT_EQ(scheduler.call("set", "configuration/schedules/hours/niceName", R"("Closed")"), "FailedToSaveFile");
  EXPECT_EQ(scheduler.call("get", "configuration/schedules/hours/niceName"), R"("Open")");
  EXPECT_EQ(watcher->texts.size(), 2u);
}

// Here each month has 4 MB: a year fits, what two clients look at counts once, and each may always have two months.
TEST_F(Requests, AllSubscriptionsTogetherHaveABound) {
  const auto name_activity = [&](std::size_t length) {
    watcher->texts.clear();
    return scheduler.call("set", "configuration/schedules/hours/entries/day/activityIds/0",
                          '"' + std::string(length, 'x') + '"');
  };
  const auto subscribe = [&](std::uint32_t client, std::string month) {
    return scheduler.carry_out(SubscribeComputeEvents{{"hours", month + "-01", 31}, client});
  };
  constexpr std::string_view subscribed = R"({"status":"subscribed"})";
  ASSERT_EQ(name_activity(130'000), ok);
  scheduler.context().clients[1].sender = watcher;
  for (int month = 1; month <= 12; ++month) EXPECT_EQ(subscribe(0, fmt::format("2025-{:02}", month)), subscribed);
  for (const char* const month : {"2025-12", "2026-01"}) EXPECT_EQ(subscribe(1, month), subscribed);
  EXPECT_EQ(subscribe(1, "2026-02"), "TooManySubscriptions");
  EXPECT_EQ(subscribe(1, "2025-11"), subscribed);

  // Beside the events a client is told of the configuration and of the music. Where the calendar has grown too much
  // some of the first client's are left out, until there is room again.
  const std::tuple<std::size_t, std::size_t, std::size_t> cases[] = {{390'000, 5, 5}, {40'000, 14, 5}};
  for (const auto& [length, first_parts, second_parts] : cases) {
    ASSERT_EQ(name_activity(length), ok);
    ASSERT_EQ(watcher->texts.size(), 2u);
    EXPECT_EQ(watcher->texts[0].array()->size(), first_parts) << length;
    EXPECT_EQ(watcher->texts[1].array()->size(), second_parts) << length;
  }
  EXPECT_EQ(subscribe(1, "2026-02"), subscribed);
}

TEST_F(Requests, AVacatedPlaceIsToldOnce) {
  const std::string target = R"([{"service":"trackvault","schedulableInstance":"player"}])";
  scheduler.call("set", "configuration/schedules/hours/applyTo", target);
  EXPECT_EQ(scheduler.sent(), "open; ");
  scheduler.call("set", "configuration/schedules/hours/applyTo", "[]");
  EXPECT_EQ(scheduler.sent(), "silence; ");
  scheduler.call("set", "configuration/schedules/hours/niceName", R"("x")");
  EXPECT_EQ(scheduler.sent(), "");
}

TEST_F(Requests, TheCentersMusicReplacesAllOther) {
  const auto set_music = [&](std::uint32_t number, const std::string& music) {
    return scheduler.carry_out(SetMusicSchedule{from_json<model::SetMusicScheduleRequest>(
        fmt::format(R"({{"sequenceNumber":{},"musicSchedule":{}}})", number, music))});
  };
  const auto music = [](std::string_view id, std::string_view enabled) {
    return fmt::format(R"({{"id":"{}","niceName":"","activityIds":["a"],"defaultIndex":0,"offsetStartMinutes":-30,)"
                       R"("offsetEndMinutes":0,"enabled":{}}})",
                       id, enabled);
  };
  // "own+ center- ": the music schedules and whether they are on.
  const auto schedules = [&] {
    std::string line;
    for (const auto& [id, schedule] : scheduler.context().configuration().schedules) {
      if (!schedule.apply_to.empty()) line += id + (schedule.enabled ? "+ " : "- ");
    }
    return line;
  };
  auto change = configuration();
  auto& all = *change.object()->find("schedules")->object();
  all.set("workingHours", *all.find("hours"));
  all.set("own", *all.find("hours"));
  (*all.find("own")->object())["applyTo"] =
      from_json<json::Value>(R"([{"service":"trackvault","schedulableInstance":"mainMusicPlayer"}])");
  all.set("fallbackSchedule",
          from_json<json::Value>(R"({"niceName":"","owner":"","enabled":true,"applyTo":[],"entries":{
      "0":{"activityIds":["music"],"defaultIndex":0,"events":{"RelativeEvents":{"relativeTo":"own"}}}}})"));
  ASSERT_EQ(scheduler.call("set", "configuration", json::compact(change)), ok);

  EXPECT_EQ(set_music(1, music("m1", "null")), ok);
  EXPECT_EQ(schedules(), "m1- own+ ");
  EXPECT_EQ(set_music(2, music("m1", "true")), ok);
  EXPECT_EQ(schedules(), "m1+ own- ");
  EXPECT_EQ(set_music(2, music("again", "true")), ok);
  EXPECT_EQ(schedules(), "m1+ own- ");
  const std::string followed = "configuration/schedules/fallbackSchedule/entries/0/events/RelativeEvents/relativeTo";
  EXPECT_EQ(scheduler.call("get", followed), R"("m1")");
  EXPECT_EQ(set_music(3, music("m1", "null")), ok);
  EXPECT_EQ(schedules(), "m1+ own- ");
  EXPECT_EQ(set_music(4, "null"), ok);
  EXPECT_EQ(schedules(), "own- ");
  const std::string placeholder = scheduler.call("get", followed);
  EXPECT_EQ(set_music(5, "null"), ok);
  EXPECT_EQ(scheduler.call("get", followed), placeholder);

  EXPECT_EQ(scheduler.carry_out(EnableScheduleOfType{"own"}), ok);
  EXPECT_EQ(schedules(), "own+ ");
  EXPECT_EQ(scheduler.carry_out(EnableScheduleOfType{"hours"}), "FailedToDetermineUniqueApplyToInstance");
  EXPECT_EQ(scheduler.carry_out(EnableScheduleOfType{"none"}), "ExistingIdRequired");
}

TEST_F(Requests, PathsLeadToTheirRoutes) {
  Sessions sessions(scheduler.context());
  const auto table = routes(scheduler.context(), sessions);
  const struct {
    std::string method, path, body;
    unsigned status;
  } cases[] = {
      {"GET", "/configuration", "", 200},
      {"GET", "/configuration/schedules/hours/", "", 200},
      {"GET", "/configuration//schedules", "", 404},
      {"GET", "/configurations", "", 404},
      {"POST", "/configuration", "", 405},
      {"PUT", "/configuration/schedules/hours/niceName", R"("x")", 200},
      {"PUT", "/configuration/schedules/hours/niceName", R"("x" y)", 400},
      {"DELETE", "/configuration/schedules/hours", "", 200},
      {"GET", "/capabilities/anything", "", 200},
      {"GET", "/compute/schedules/a/date/today/days/4294967296/events", "", 404},
      {"GET", "/compute/schedules/a/date/today/days/32/events/", "", 400},
      {"POST", "/center/v1", R"({"sequenceNumber":0,"musicSchedule":null})", 200},
      {"POST", "/internal/enable-schedule-of-type", "null", 400},
      {"POST", "/internal/enable-schedule-of-type", R"("none")", 404},
      {"GET", "/state/ongoing", "", 200},
      {"GET", "/state/ongoing/a/b", "", 404},
      {"GET", "/ws", "", 400},
      {"PUT", "/debug/time", R"("SystemTime")", 200},
      {"GET", "/debug/time", "", 200},
  };
  for (const auto& [method, path, text, status] : cases) {
    http::tests::TextBody body(text);
    http::Request request{.method = method, .path = path, .body = body, .caller = http::staying_caller};
    EXPECT_EQ(scheduler.run(http::answer(table, request)).status, status) << method << " " << path;
  }
}

}  // namespace cuecaster::engine
