// UUIDs, addresses and content identifiers: their text forms, and how they read from JSON.
#include <gtest/gtest.h>
#include <map>

#include "audio_common/content_ids.h"
#include "audio_common/ipv4.h"
#include "audio_common/uuid.h"

namespace audio_common {
namespace {

constexpr std::string_view uuid_text = "6f2ba2ae-ea61-5198-b324-1ac5092b91c5";

template <class T>
std::string read_back(std::string_view json) {
  const auto read = json::read<T>(json);
  return read ? json::compact(*read) : read.error().text;
}

TEST(Uuid, ReadsFourFormsAndWritesOne) {
  for (const std::string given :
       {"6f2ba2ae-ea61-5198-b324-1ac5092b91c5", "6F2BA2AEEA615198B3241AC5092B91C5",
        "{6F2ba2ae-ea61-5198-b324-1ac5092b91c5}", "urn:uuid:6f2ba2ae-ea61-5198-b324-1ac5092b91c5"}) {
    const auto uuid = parse_uuid(given);
    ASSERT_TRUE(uuid) << given;
    EXPECT_EQ(text(*uuid), uuid_text);
  }
}

TEST(Uuid, SaysWhatIsWrong) {
  const std::pair<std::string, std::string> cases[] = {
      {"abc", "invalid length: expected length 32 for simple format, found 3"},
      {"", "invalid length: expected length 32 for simple format, found 0"},
      {"6f2ba2ae-ea61-5198-b324-1ac5092b91g5",
       "invalid character: expected an optional prefix of `urn:uuid:` followed by [0-9a-fA-F-], found `g` at 35"},
      {"{ü}", "invalid character: expected an optional prefix of `urn:uuid:` followed by [0-9a-fA-F-], found `ü` at 2"},
      {"6f2ba2ae-ea615198b3241ac5092b91c5", "invalid group count: expected 5, found 2"},
      {"6f2ba2a-eea61-5198-b324-1ac5092b91c5", "invalid group length in group 0: expected 8, found 7"},
      {"6f2ba2ae-ea61-5198-b324-1ac5092b91c", "invalid group length in group 4: expected 12, found 11"},
      {"{6f2ba2aeea615198b3241ac5092b91c5}", "invalid length: expected length 32 for simple format, found 34"},
  };
  for (const auto& [given, message] : cases) EXPECT_EQ(read_uuid(given).error(), "UUID parsing failed: " + message);
}

TEST(Uuid, IsDrawnOrDerived) {
  EXPECT_EQ(text(named_uuid({}, "The Queue")), "38ec8400-e725-5253-89f1-f3e68b2cfb2a");
  const Uuid name_space = named_uuid({}, "Tracklist");
  EXPECT_EQ(named_uuid(name_space, "music"), music_tracklist.uuid);
  EXPECT_EQ(named_uuid(name_space, "announcements"), announcements_tracklist.uuid);
  EXPECT_EQ(named_uuid(name_space, "advertisements"), advertisements_tracklist.uuid);
  const std::string random = text(random_uuid());
  EXPECT_EQ(random[14], '4');
  EXPECT_NE(random, text(random_uuid()));
}

TEST(ContentIds, TravelAsWhatTheyWrap) {
  EXPECT_EQ(read_back<TracklistId>(R"("music")"), R"("music")");
  EXPECT_EQ(read_back<TracklistId>(R"("6F2BA2AE-EA61-5198-B324-1AC5092B91C5")"), R"("music")");
  EXPECT_EQ(read_back<TrackId>(R"("6F2BA2AE-EA61-5198-B324-1AC5092B91C5")"), "\"" + std::string(uuid_text) + "\"");
  EXPECT_EQ(read_back<ScheduleId>(R"("working\"Hours")"), R"("working\"Hours")");
  using ByTracklist = std::map<TracklistId, int>;
  EXPECT_EQ(read_back<ByTracklist>(R"({"advertisements":1,"6f2ba2ae-ea61-5198-b324-1ac5092b91c5":2})"),
            R"({"music":2,"advertisements":1})");
  EXPECT_EQ(read_back<TracklistId>(R"("Music")"),
            "TracklistId was not one of the special allowed \"music\", \"announcements\" or \"advertisements\". "
            "It also was not a valid UUID: Error(Char { character: 'M', index: 1 })");
  EXPECT_EQ(read_back<TracklistId>("5"), "invalid type: integer `5`, expected a string");
  EXPECT_EQ(read_back<WebRadioId>("5"), "invalid type: integer `5`, expected a UUID string");
  EXPECT_EQ(read_back<WebRadioId>(R"("abc")"),
            "UUID parsing failed: invalid length: expected length 32 for simple format, found 3");
}

TEST(ContentIds, ShowThemselvesInLogLines) {
  EXPECT_EQ(debug_text(music_tracklist), "TracklistId(" + std::string(uuid_text) + ")");
  EXPECT_EQ(debug_text(ScheduleId{"a\"\\\n"}), R"(ScheduleId("a\"\\\n"))");
}

TEST(Ipv4, ReadsDottedDecimalOnly) {
  EXPECT_EQ(text(*parse_ipv4("239.0.1.255")), "239.0.1.255");
  for (const std::string wrong : {"", "1.2.3", "1.2.3.256", "01.2.3.4", "1.2.3.4 ", "1.2.3.4.5"})
    EXPECT_EQ(parse_ipv4(wrong).error(), "invalid IPv4 address syntax") << wrong;
  EXPECT_TRUE(parse_multicast("224.0.0.0"));
  EXPECT_EQ(parse_multicast("240.0.0.0").error(), "address is not in multicast range (224.0.0.0 - 239.255.255.255)");
}

}  // namespace
}  // namespace audio_common
