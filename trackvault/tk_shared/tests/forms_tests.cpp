// How the records travel: what peers and stored files send is read and written back, or refused with the text
// that they see.
#include <gtest/gtest.h>

#include "trackvault/tk_shared/center_content.h"
#include "trackvault/tk_shared/full_db.h"
#include "trackvault/tk_shared/merge_patch.h"
#include "trackvault/tk_shared/player_messages.h"
#include "trackvault/tk_shared/storage_location.h"

namespace trackvault::tk_shared {
namespace {

template <class T>
std::string again(std::string_view text) {
  const auto record = json::read<T>(text);
  return record ? json::sorted_compact(*record) : record.error().text;
}

struct Form {
  std::string (*again)(std::string_view);
  std::string sent;
  std::string expected;  // written back, or the error
};

// "@" stands for the UUID of the reserved music tracklist.
std::string with_uuid(std::string text) {
  for (std::size_t at; (at = text.find('@')) != std::string::npos;) {
    text.replace(at, 1, "6f2ba2ae-ea61-5198-b324-1ac5092b91c5");
  }
  return text;
}

const Form forms[] = {
    // tracks
    {again<Track>,
     R"({"filename":"a.mp3","tags":{"Specific":["b","a","b"]},"duration":5,"title":null,"available":true})",
     R"({"album":null,"artist":null,"broken":false,"clientData":{},"duration":5,"filename":"a.mp3","signature":null,)"
     R"("sizeBytes":null,"tags":{"Specific":["a","b"]},"title":null})"},
    {again<Track>,
     R"({"filename":"a","tags":{"Specific":[]},"duration":1,"clientData":null,"broken":true,)"
     R"("remoteSource":{"url":"HTTP://Host","x":1,"type":"http"}})",
     R"({"album":null,"artist":null,"broken":true,"clientData":null,"duration":1,"filename":"a",)"
     R"("remoteSource":{"type":"http","url":"http://host/"},"signature":null,"sizeBytes":null,)"
     R"("tags":{"Specific":[]},"title":null})"},
    {again<Track>, R"({"filename":"a","x":1})", "missing field `tags`"},
    {again<Track>, R"({"filename":"a","tags":{"Specific":[]},"duration":1,"type":"http"})", "unknown field `type`"},
    {again<Track>, R"({"filename":"a","tags":{"Specific":[]},"duration":1,"title":"x","title":"x"})",
     "duplicate field `title`"},
    {again<Track>, "[]", "invalid type: sequence, expected struct Track"},
    {again<RemoteSource>, R"({"type":"https","url":"https://a/"})", "unknown variant `https`, expected `http`"},
    {again<RemoteSource>, R"({"type":"http"})", "missing field `url`"},

    // tracklists
    {again<Tracklist>, R"({"tags":{"Specific":["x"]},"library":true,"rows":[],"defaultOrder":{"Shuffle":null}})",
     R"({"clientData":{},"defaultOrder":"Shuffle","library":true,"niceName":null,"owner":null,"rows":[],)"
     R"("tags":{"Specific":["x"]}})"},
    {again<Tracklist>, R"({"Tags":1})",
     "unknown field `Tags`, expected one of `tags`, `library`, `clientData`, `rows`, `defaultOrder`, `owner`, "
     "`niceName`"},
    {again<Tracklist>, R"([{"Specific":[]},false])", "invalid length 3, expected struct Tracklist with 7 elements"},
    {again<Tracklist>, R"({"tags":"Specific"})", "invalid type: unit variant, expected newtype variant"},
    {again<Target>, R"({"data":null,"kind":"Last"})", R"({"kind":"Last"})"},
    {again<Target>, R"({"kind":"AfterRowId"})", "missing field `data`"},
    {again<Target>, R"({"kind":"First","data":5})", "invalid type: integer `5`, expected unit variant Target::First"},
    {again<Target>, R"({"kind":"First","x":5})", R"(invalid value: string "x", expected "kind" or "data")"},
    {again<PlayTracklist>, R"(["music",4294967295])", R"({"id":"music","numberOfTracks":4294967295})"},
    {again<PlayTracklist>, R"({"id":"music","numberOfTracks":-1})", "invalid value: integer `-1`, expected u32"},

    // streams
    {again<Stream>, R"({"url":"http://a","proxy":{"data":null,"x":1,"kind":"OverrideNone"}})",
     R"({"auth":null,"clientData":{},"defaultSettings":null,"niceName":null,"owner":null,"proxy":{"kind":"OverrideNone"},)"
     R"("url":"http://a/"})"},
    {again<Stream>, R"({"url":"host"})", "Failed to parse URL:\nRelativeUrlWithoutBase"},
    {again<Stream>, R"({"url":"http://a"})", "missing field `proxy`"},
    {again<WhichProxy>, R"({"kind":"OverrideSpecific"})", "missing field `data`"},
    {again<Auth>, R"({"user":"u"})", "missing field `pass`"},
    {again<Auth>, R"({"user":"u","pass":"secret"})", R"({"pass":"*****","user":"*****"})"},

    // players and trigger actions
    {again<PlayerInstance>, "{}", R"({"clientData":{},"kind":"GStreamerInProcessPlayer"})"},
    {again<TriggerAction>, R"({"action":{"PlayTracklistSlotThenPause":["music",1]}})", "missing field `clientData`"},
    {again<TriggerAction>, R"({"clientData":null,"action":{"PlayTracklistSlotThenPause":["music",3]}})",
     R"({"action":{"PlayTracklistSlotThenPause":{"id":"music","numberOfTracks":3}},"clientData":null})"},
    {again<PlayerInstanceMethod>,
     R"({"method":"handleTrigger","params":["@",{"QueueAndSetPlaying":[[],{"kind":"Last"}]}]})",
     "invalid length 2, expected tuple variant PlayerInstanceMethod::HandleTrigger with 3 elements"},
    {again<PlayerInstanceMethod>,
     R"({"method":"setStates","params":{"a":{"scheduleId":"s","scheduleEntryId":"e","x":{}}}})",
     R"({"method":"setStates","params":{"a":{"scheduleEntryId":"e","scheduleId":"s"}}})"},
    {again<TriggerMessage>, R"({"action":"a","scheduleEntryId":"e"})", "missing field `instance`"},

    // player states and messages
    {again<PlayerState>,
     R"({"status":"Playing","current":{"kind":"Stream","data":{"webRadioId":"@)"
     R"(","status":null,"title":"t"},"startedTime":"14:03"}})",
     R"({"current":{"data":{"album":null,"artist":null,"status":null,"title":"t","webRadioId":"@)"
     R"("},"kind":"Stream","schedulingReason":null,"startedTime":"14:03:00"},"status":"Playing"})"},
    {again<PlayerState>, R"({"status":"Stopped","x":1})", "unknown field `x`"},
    {again<PlayerState>, R"({"status":"Error"})", "missing field `reason`"},
    {again<PlayerState>, R"({"status":"Playing","current":{"kind":"Track","data":{"row":["@","@"]}}})",
     "missing field `startedTime`"},
    {again<StreamingStatus>, R"({"data":"timeout","kind":"Error"})", R"({"data":"timeout","kind":"Error"})"},
    {again<StreamingStatus>, R"({"kind":"Connecting","data":{}})",
     "invalid type: map, expected unit variant StreamingStatus::Connecting"},
    {again<ManagerToPlayerRequest>, R"({"PlayParams":null})", R"({"PlayParams":null})"},
    {again<ManagerToPlayerRequest>, R"("PlayParams")", "invalid type: unit variant, expected newtype variant"},
    {again<PlayerToManagerRequest>, R"({"TKPlayerEvent":{"Status":{"status":"Error","reason":"Unclassified"}}})",
     R"({"TKPlayerEvent":{"Status":{"reason":"Unclassified","status":"Error"}}})"},
    {again<PlayerToManagerRequest>, R"({"DizoSourceName":5})", "invalid type: integer `5`, expected a string"},
    {again<GetNextReply>, R"({"Stream":{"url":"host"}})",
     R"(invalid value: string "host", expected relative URL without a base)"},
    {again<GetNextReply>, R"({"File":{"path":"/x","track_id":"@","more":1}})",
     R"({"File":{"path":"/x","track_id":"@"}})"},
    {again<mix_desk::Reply>, R"({"error":"no","SinkAlsaDevice":"hw:0"})", R"({"SinkAlsaDevice":"hw:0"})"},
    {again<mix_desk::Reply>, R"({"SinkAlsaDevice":5})", "data did not match any variant of untagged enum Reply"},

    // whole files and bodies
    {again<FullDB>, "", "EOF while parsing a value"},
    {again<FullDB>, R"({"version":6.0})", "invalid type: floating point `6.0`, expected i64"},
    {again<FullDB>, R"([6,{},{},{},{},{},null])", "invalid length 7, expected struct FullDB with 8 elements"},
    {again<FullDB>,
     R"({"version":6,"players":{},"tracks":{},"streams":{},"triggerActions":{},"allowApiCallsOverExternalMqtt":true,)"
     R"("tracklists":{"music":[{"Specific":["a"]},true,{},[],"Linear",null,null],"@)"
     R"(":[{"Specific":["b"]},true,{},[],"Linear",null,null]}})",
     R"({"allowApiCallsOverExternalMqtt":true,"defaultProxy":null,"players":{},"streams":{},"tracklists":{"music":)"
     R"({"clientData":{},"defaultOrder":"Linear","library":true,"niceName":null,"owner":null,"rows":[],)"
     R"("tags":{"Specific":["b"]}}},"tracks":{},"triggerActions":{},"version":6})"},
    {again<MergePatch>, "[null,null,null,null]", "{}"},
    {again<MergePatch>, R"({"players":{"p":{}}})", "missing field `clientData`"},
    {again<CenterContent>, R"({"tracks":{},"tracklists":{}})", "missing field `trigger_actions`"},
    {again<Settings>, R"({"storage_location":{"Internal":null}})", R"({"storage_location":"Internal"})"},
};

TEST(Forms, AreReadAndWrittenBack) {
  for (const Form& form : forms) EXPECT_EQ(form.again(with_uuid(form.sent)), with_uuid(form.expected)) << form.sent;
}

TEST(Forms, MissingIdsAreDrawn) {
  const auto rows = json::read<std::vector<TracklistRow>>(with_uuid(R"([{"trackId":"@"},{"trackId":"@"}])"));
  ASSERT_TRUE(rows);
  EXPECT_NE(rows->at(0).id, rows->at(1).id);

  const auto action = json::read<CreateTriggerActionParams>(
      R"({"data":{"clientData":{},"action":{"PlayTracklistSlotThenPause":["music",1]}}})");
  ASSERT_TRUE(action);
  EXPECT_EQ(action->id.size(), 32);
}

TEST(Forms, CredentialsShowOnlyWhenRevealed) {
  const Auth auth{{"u"}, {"secret"}};
  reveal_credentials = true;
  EXPECT_EQ(json::compact(auth), R"({"user":"u","pass":"secret"})");
  reveal_credentials = false;
  EXPECT_EQ(json::compact(auth), R"({"user":"*****","pass":"*****"})");
}

TEST(Metadata, ArtistIsSplitFromTitle) {
  const auto split = [](Metadata metadata) {
    split_artist_from_title(metadata);
    return metadata;
  };
  EXPECT_EQ(split({.title = "Band - Song - Live"}), (Metadata{.title = "Song - Live", .artist = "Band"}));
  EXPECT_EQ(split({.title = "Band - "}), (Metadata{.title = "", .artist = "Band"}));
  EXPECT_EQ(split({.title = "Band-Song"}), (Metadata{.title = "Band-Song"}));
  EXPECT_EQ(split({.title = "a - b", .artist = "c"}), (Metadata{.title = "a - b", .artist = "c"}));
}

}  // namespace
}  // namespace trackvault::tk_shared
