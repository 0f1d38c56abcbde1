#include <gtest/gtest.h>

#include "trackvault/tk_webserver/parse_incoming.h"

namespace trackvault::tk_webserver {

namespace {

constexpr std::string_view calls[] = {"DbMerge",         "CreateTracklist", "CreateStream",     "CreatePlayer",
                                      "CreateTrigger",   "RemoveTags",      "SetProxy",         "SetAllow",
                                      "RemoveTracklist", "RemoveStream",    "RemovePlayer",     "RemoveTriggerAction",
                                      "TracklistMethod", "PlayerMethod",    "MigrateToExternal"};
static_assert(std::size(calls) == std::variant_size_v<content_store::ApiCall::variant>);

// The call's name, or the error's reason.
std::string_view outcome(std::string path, std::string method, std::string_view body) {
  static std::string reason;
  auto value = json::read<json::Value>(body);
  const auto call = parse_api_call({.method = std::move(method), .params = {std::move(path), std::move(*value)}});
  if (call) return calls[call->index()];
  reason = call.error().reason;
  return reason;
}

}  // namespace

TEST(ApiCalls, AreNamedByPathAndMethod) {
  constexpr const char* tracklist =
      R"({"data":{"tags":{"Specific":["a"]},"library":false,"rows":[],"defaultOrder":"Linear"}})";
  constexpr const char* stream = R"({"data":{"url":"http://a/","proxy":{"kind":"UseDefault"}}})";
  constexpr const char* action =
      R"({"data":{"clientData":1,"action":{"PlayTracklistSlotThenPause":{"id":"music","numberOfTracks":1}}}})";
  const struct {
    const char *path, *method, *body, *outcome;
  } cases[] = {
      {"db", "merge", "1", "DbMerge"},
      {"db/", "merge", "1", "UnknownResourceType"},
      {"DB", "merge", "1", "UnknownResourceType"},
      {"db/tracklists", "create", tracklist, "CreateTracklist"},
      {"db/streams", "create", stream, "CreateStream"},
      {"db/streams", "create", R"({"data":{},"more":1})", "MissingField"},
      {"db/players", "create", R"({"id":"a","data":{}})", "CreatePlayer"},
      {"db/players", "create", R"({"id":"a","data":{},"more":1})", "UnknownField"},
      {"db/triggerActions", "create", action, "CreateTrigger"},
      {"db/tags", "remove", R"({"trackIds":[],"tags":{"Specific":["a"]}})", "RemoveTags"},
      {"db/defaultProxy", "set", R"({"url":"http://a/"})", "SetProxy"},
      {"db/defaultProxy", "set", "null", "SetProxy"},
      {"db/allowApiCallsOverExternalMqtt", "set", "true", "SetAllow"},
      {"db/allowApiCallsOverExternalMqtt", "set", R"("yes")", "InvalidType"},
      {"device/storageLocation", "migrateToExternal", "[1]", "MigrateToExternal"},
      {"db/tracklists/music", "remove", "null", "RemoveTracklist"},
      {"db/tracklists/nonsense", "sort", "null", "MalformedUuid"},
      {"db/tracklists/music", "sort", "null", "Other"},
      {"db/tracklists/music", "insertRows", R"({"newRows":[],"target":{"kind":"Last"}})", "TracklistMethod"},
      {"db/streams/0a824094944144069c50f33e20df52ca", "remove", "null", "RemoveStream"},
      {"db/streams/1234", "remove", "null", "MalformedUuid"},
      {"db/players/a", "remove", "null", "RemovePlayer"},
      {"db/players/x/y", "remove", "null", "UnknownResourceType"},
      {"db/triggerActions/a,b", "remove", "null", "RemoveTriggerAction"},
      {"state/players/a", "setStates", R"({"lineIn":{"scheduleId":"a","scheduleEntryId":"b"}})", "PlayerMethod"},
      {"state/players/a", "setStates", "[]", "InvalidType"},
  };
  for (const auto& c : cases) EXPECT_EQ(outcome(c.path, c.method, c.body), c.outcome) << c.path << ' ' << c.method;
}

TEST(ApiCalls, UnknownOnesAreShownInPieces) {
  const auto call = parse_api_call({.method = "create", .params = {.path = "db/\"foo\""}});
  EXPECT_EQ(call.error().extra, (json::Object{{"path", R"(API-call: ["db", "\"foo\"", "create"])"}}));
}

}  // namespace trackvault::tk_webserver
