#include <fmt/core.h>
#include <gmock/gmock.h>

#include "base/tests/support.h"
#include "castwarden/model/audit_log.h"
#include "castwarden/model/properties.h"
#include "castwarden/model/routing_json.h"

namespace castwarden {
namespace {

using testing::StartsWith;

const std::string key(60, 'a');

std::optional<Configuration> from_file(const std::string& sources) {
  const base::TemporaryDirectory folder;
  base::write_text(
      folder / "file",
      R"({"RootProps": {"AudioCodec": "PCMU"}, "clock": {"Type": "system"}, "Sources": [)" + sources + "]}");
  auto configuration = read_configuration(folder / "file");
  return configuration && configuration->validate() ? configuration : std::nullopt;
}

Configuration sample() {
  return *from_file(R"({"id": "Source-1-53", "label": "A", "ipAddress": "239.1.1.1", "port": 5010, "prio": 1},
      {"Id": "B", "Label": "B", "IPAddress": "239.1.1.2", "Port": 6000, "Prio": 2, "Profile": "UltraLow", "SRTPKey": ")" +
                    key + R"("},
      {"id": "SIP-1", "type": "Internal", "port": 5000, "prio": 3})");
}

std::string told(const auto& checked) {
  return checked ? "ok" : fmt::format("{} {}", int(checked.error().code), checked.error().message);
}

std::string ranks(const Configuration& configuration) {
  std::string text;
  for (const SourceConfig* source : configuration.by_prio())
    text += fmt::format("{}{} ", source->prio, source->internal() ? source->id : source->label);
  return text;
}

std::string stored(const Configuration& configuration) {
  return jansson_support::dump(sources_to_json(configuration, Form::File).get());
}

TEST(Properties, ARefusedSetSaysWhyAndChangesNothing) {
  const std::string unreadable = "100 Failed to parse input data";
  const std::string cases[][3]{
      {"sources['B'].label", R"("A")", "100 Duplicate source - Label"},
      {"sources['B'].label", '"' + std::string(33, 'x') + '"', "100 Invalid label"},
      {"sources['B'].ipAddress", R"("ff02::1")", "100 IPv6 is not supported"},
      {"sources['B'].ipAddress", R"("239.1.1")", "100 Invalid IP address"},
      {"sources['B'].ipAddress", R"("240.1.2.3")", "100 IP address is not a valid multicast"},
      {"sources['B'].port", "5009", "100 Port is already used."},
      {"sources['B'].port", "5011", "100 Port is already used."},
      {"sources['B'].port", "5007", "100 Invalid port: port values 5000-5007"},
      {"sources['B'].port", "4294973296", "100 Invalid port: value must be"},
      {"sources['B'].prio", "14", "100 Invalid prio"},
      {"sources['B'].srtpKey", '"' + key + "a\"", "100 Invalid SRTP key: key must be 60 or 92"},
      {"sources['B'].srtpKey", "\"g" + key.substr(1) + '"', "100 Invalid SRTP key: key must be in hex"},
      {"sources['B'].type", R"("Internal")", "100 Not allowed to add internal sources"},
      {"sources['SIP'].port", "7000", "100 Only allowed to modify the prio"},
      {"sources['B'].latencyProfile", R"("Fast")", unreadable},
      {"sources['B'].port", R"("7000")", unreadable},
      {"enabled", R"("true")", unreadable},
      {"enabled", "", unreadable},
      {"sources['Source-1-5'].prio", "2", "2 "},
      {"sources[''].prio", "2", "2 "},
      {"sources['B.prio", "1", "3 "},
      {"sources.prio", "1", "3 "},
      {"sources['B'].colour", "1", "ok"},
      {"sources['B'].label", R"("B")", "ok"},
  };
  for (const auto& [path, data, answer] : cases) {
    Configuration configuration = sample();
    EXPECT_THAT(told(set_property(configuration, path, R"({"data": )" + data + "}")), StartsWith(answer))
        << path << data;
    EXPECT_EQ(stored(configuration), stored(sample())) << path << data;
  }
}

TEST(Properties, AnAddIsHeldToEveryRule) {
  const std::string valid = R"("label": "C", "ipAddress": "239.1.1.1", "port": 5012)";
  std::string umlauts;
  for (int i = 0; i < 32; ++i) umlauts += "ä";
  const std::string cases[][2]{
      {R"("label": ")" + umlauts + '"', "ok"},
      {R"("id": "Source-1-53", "port": 5010)", "100 Duplicate source - IP address & port"},
      {R"("srtpKey": ")" + std::string(128, 'a') + '"', "100 Invalid SRTP key: key must be 60 or 92"},
      {R"("type": "Internal")", "100 Not allowed"},
      {R"("type": "Other")", "100 Failed to parse"},
      {R"("port": 4294973296)", "0 "},
      {R"("label": "")", "0 "},
  };
  for (const auto& [members, answer] : cases) {
    Configuration configuration = sample();
    EXPECT_THAT(told(add_requested_source(configuration, R"({"data": {)" + valid + ", " + members + "}}")),
                StartsWith(answer));
    EXPECT_EQ(configuration.sources.size(), answer == "ok" ? 4 : 3) << members;
  }
}

TEST(Properties, GetShowsNoKeyAndPublicIds) {
  const char* const cases[][2]{
      {"sources['SIP-1']", R"({"id": "SIP", "type": "Internal", "prio": 3})"},
      {"sources['B']", R"({"id": "B", "label": "B", "ipAddress": "239.1.1.2", "srtpKey": "****", "type": "Multicast", )"
                       R"("latencyProfile": "UltraLow", "prio": 2, "port": 6000})"},
      {"sources['B'].srtpKey", R"("****")"},
      {"sources['SIP'].port", "5000"},
      {"sources['SIP'].latencyProfile", "null"},
      {"clock", R"({"type": "system"})"},
      {"sources['B'].colour", "16 "},
      {"volume", "16 "},
  };
  for (const auto& [path, answer] : cases) {
    const auto value = get_property(sample(), path);
    EXPECT_EQ(value ? jansson_support::dump(value->get(), JSON_ENCODE_ANY) : told(value), answer);
  }
}

TEST(Configuration, PriosStayOneToCount) {
  Configuration list = sample();
  ASSERT_TRUE(list.add_source({.label = "C", .ip_address = "239.1.1.3", .port = 7000, .prio = 1}));
  EXPECT_EQ(ranks(list), "1C 2A 3B 4SIP-1 ");
  ASSERT_TRUE(list.set_prio(list.sources.back(), 3));
  EXPECT_EQ(ranks(list), "1A 2B 3C 4SIP-1 ");
  ASSERT_TRUE(list.set_prio(list.sources.front(), 9));
  EXPECT_EQ(ranks(list), "1B 2C 3SIP-1 4A ");
  EXPECT_EQ(told(list.remove_source("SIP")), "2 ");
  EXPECT_EQ(told(list.remove_source("SIP-1")), "100 Internal sources can't be removed");
  ASSERT_TRUE(list.remove_source("B"));
  list.sync_internal_sources({});
  EXPECT_EQ(ranks(list), "1C 2SIP-1 3A ");
  list.sync_internal_sources(std::array<std::string, 2>{"Other", "QUIRNSiren-0"});
  EXPECT_EQ(ranks(list), "1C 2A 3QUIRNSiren-0 ");

  for (int port = 8000; list.sources.size() < most_sources; port += 2)
    ASSERT_TRUE(list.add_source({.label = std::to_string(port), .ip_address = "239.1.1.3", .port = port}));
  EXPECT_EQ(told(list.add_source({})), "100 Maximum number of sources reached");
  list.sync_internal_sources(std::array<std::string, 1>{"SIP-2"});
  EXPECT_TRUE(list.validate());
}

TEST(Configuration, AnOperatorsSourceOutlastsTheSipStreamWhateverItsId) {
  Configuration list = sample();
  list.sources.front().id = "Hall-SIP";
  list.remove_sip_source("Hall-SIP");
  list.sync_internal_sources(std::array<std::string, 1>{"Other"});
  EXPECT_EQ(ranks(list), "1A 2B ");
}

TEST(Configuration, AStreamThatIsNumberedAnewKeepsItsPlace) {
  const struct {
    std::vector<std::string> stored, streams;
    const char* ranks;
  } cases[]{
      {{"QUIRNSiren-0", "SIP-0"}, {"SIP-1", "QUIRNSiren-1"}, "1QUIRNSiren-1 2SIP-1 "},
      {{"QUIRNSiren-0", "QUIRNSiren-1"}, {"QUIRNSiren-1"}, "1QUIRNSiren-1 "},
      {{"QUIRNSiren-0"}, {"QUIRNSiren-0", "QUIRNSiren-1"}, "1QUIRNSiren-0 2QUIRNSiren-1 "},
      {{"QUIRNSiren-0", "QUIRNSiren-1"}, {"QUIRNSiren-1", "QUIRNSiren-2"}, "1QUIRNSiren-2 2QUIRNSiren-1 "},
      {{"QUIRNSiren-0", "QUIRNSiren-1", "QUIRNSiren-2"}, {"QUIRNSiren-2"}, "1QUIRNSiren-2 "},
      {{"QUIRNSiren-0", "SIP-0"}, {"SIP-1"}, "1QUIRNSiren-0 2SIP-1 "},
  };
  for (const auto& [stored, streams, expected] : cases) {
    Configuration list;
    list.sync_internal_sources(stored);
    list.sync_internal_sources(streams);
    EXPECT_EQ(ranks(list), expected);
  }
}

TEST(Configuration, SipComesBackToItsRank) {
  const base::TemporaryDirectory folder;
  Configuration list = sample();
  ASSERT_TRUE(list.set_prio(list.sources.back(), 2));
  list.sync_internal_sources(std::array<std::string, 2>{"SIP-1", "SIP-2"});
  EXPECT_EQ(ranks(list), "1A 2SIP-1 3SIP-2 4B ");
  for (int times = 0; times < 2; ++times) list.remove_sip_source("SIP-1");
  EXPECT_EQ(ranks(list), "1A 2SIP-2 3B ");
  list.remove_sip_source("SIP-2");
  ASSERT_TRUE(list.remove_source("Source-1-53"));
  ASSERT_TRUE(write_configuration(list, folder / "file"));
  list = *read_configuration(folder / "file");
  EXPECT_EQ(ranks(list), "1B ");
  list.sync_internal_sources(std::array<std::string, 1>{"SIP-3"});
  EXPECT_EQ(ranks(list), "1SIP-3 2B ");

  ASSERT_TRUE(list.set_prio(list.sources.back(), 2));
  list.remove_sip_source("SIP-3");
  for (const char* const stream : {"QUIRNSiren-0", "SIP-4"})
    list.sync_internal_sources(std::array<std::string, 2>{"QUIRNSiren-0", stream});
  EXPECT_EQ(ranks(list), "1B 2SIP-4 3QUIRNSiren-0 ");
}

TEST(ConfigurationFile, OneWrittenByHandIsPutInOrderOrRefused) {
  const auto source = [](const char* label, const std::string& more) {
    return fmt::format(R"({{"label": "{}", "ipAddress": "239.1.1.1", "port": 6000, {}}})", label, more);
  };
  const auto list = from_file(source("A", R"("prio": 9)") + ',' + source("B", R"("prio": 4, "id": "x")") + ',' +
                              source("C", R"("prio": 4, "id": "x")"));
  ASSERT_TRUE(list);
  EXPECT_EQ(ranks(*list), "1B 2C 3A ");
  EXPECT_THAT(list->sources[0].id, StartsWith("Source-"));
  EXPECT_NE(list->sources[0].id, list->sources[2].id);

  EXPECT_FALSE(from_file(source("A", R"("prio": 14)")));
  EXPECT_FALSE(from_file(source("A", R"("prio": 1, "srtpKey": ")" + std::string(128, 'a') + '"')));
  std::string fourteen = source("A", R"("prio": 1)");
  for (int i = 0; i < 13; ++i) fourteen += ',' + source("A", R"("prio": 1)");
  EXPECT_FALSE(from_file(fourteen));
}

TEST(Routing, IsToldTheListInItsOwnWords) {
  Configuration list = sample();
  ASSERT_TRUE(list.remove_source("Source-1-53"));
  ASSERT_TRUE(list.set_prio(list.sources.back(), 1));
  EXPECT_EQ(
      netrecv_configuration(list),
      R"({"localhw_0": {"Sources": {"B": {"Multicast": "239.1.1.2", "Port": 6000, "Profile": "ultra-low", "SRTP": {"SRTPKey": ")" +
          key +
          R"("}, "ExpectRTCP": true, "ValidateSrcId": false, "DoTimeSync": false, "SendRTCP": false, "Enabled": true}, )"
          R"("SIP-1": {"Port": 5000, "Profile": "low", "ExpectRTCP": true, "ValidateSrcId": true, "DoTimeSync": false, )"
          R"("SendRTCP": false, "Enabled": true}}, "Prio": ["SIP-1", "B"], "Clock": {"Type": "system"}}})");
  EXPECT_EQ(netsend_configuration(list, std::array<std::string, 2>{"SIP-1", "Other"}),
            R"({"SIP-1": {"Enabled": true, "Sinks": [{"Port": 5000, "Address": "127.0.0.1"}], )"
            R"("Clock": {"Type": "system"}, "Profile": "low"}})");
  const auto streams = jansson_support::parse(R"({"a": {"Enabled": 1}, "b": 2, "c": {"Sinks": 7, "Profile": ""}})");
  EXPECT_THAT(read_netsend_ids(streams->get()), testing::ElementsAre("c"));
}

TEST(AuditLog, KeepsTheNewestHundredAndIsNeverMadeAnew) {
  const base::TemporaryDirectory folder;
  audit_log_append(folder / "log", "lost");
  EXPECT_FALSE(std::filesystem::exists(folder / "log"));
  std::string full = "[0";
  for (int i = 1; i < 100; ++i) full += fmt::format(",{}", i);
  base::write_text(folder / "log", full + ']');
  audit_log_append(folder / "log", "new");
  EXPECT_THAT(base::read_text(folder / "log"), AllOf(StartsWith("[\n  \"new\",\n  0,"), testing::EndsWith("98\n]")));
}

}  // namespace
}  // namespace castwarden
