#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "zoa-edge-api/resource_impls/paging_source/availability.h"
#include "zoa-edge-api/resource_impls/paging_source/certificates.h"
#include "zoa-edge-api/resource_impls/paging_source/priorities.h"

namespace zoa_edge_api::paging_source {
namespace {

using audio_common::random_uuid;
using enum PagingSourceType;
using Number = std::optional<std::int16_t>;

// Paging sources with these priorities, and music at 4600.
struct Prioritised {
  explicit Prioritised(const std::vector<Number>& priorities) {
    site.source_selections.push_back({random_uuid(), {}, 4600});
    for (const Number& prio : priorities) {
      const Reference zone{.id = random_uuid()}, config{.id = random_uuid()}, selection{.id = random_uuid()};
      site.zones.push_back({.tags = {ZoneTag::PagingSource}, .id = zone.id, .destination_config = config});
      site.destination_configs.push_back({config.id, {selection}});
      site.source_selections.push_back({selection.id, {}, prio});
      rows.push_back({{.zone_id = zone.id}, random_uuid()});
    }
  }
  AudioSite site{{}};
  Rows rows;
};

TEST(Priorities, ANameIsANumberBeyondTheOthersAndACollisionLowersThem) {
  using enum NamedPrio;
  const struct {
    std::vector<Number> present;
    bool of_the_first;  // else of a new one
    Prio asked;
    std::int16_t given;
    std::vector<int> lowered_to;
  } cases[] = {
      {{}, false, Lowest, 4499},
      {{}, false, Automatic, 4501},
      {{4700, {}}, false, Lowest, 4499},
      {{4700, 4700}, true, Highest, 4700, {4699}},
      {{4700, 4800}, true, Lowest, 4700},
      {{4999}, false, Highest, 4999, {4998}},
      {{5000}, false, Highest, 5001},
      {{32767}, false, Highest, 32767, {32766}},
      {{-32768, 5}, false, Lowest, -32768},
      {{4501, 4400, 4502, -32768}, false, std::int16_t(4501), 4501, {4500, 4399}},
      {{4400, 4700}, false, std::int16_t(4600), 4600, {4399}},
      {{4400, 4300}, true, std::int16_t(4400), 4400},
  };
  for (const auto& [present, of_the_first, asked, given, lowered_to] : cases) {
    SCOPED_TRACE(json::compact(present) + json::compact(asked));
    const Prioritised p(present);
    const auto placement = place_priority(asked, p.site, p.rows, of_the_first ? p.rows[0].zone_id : random_uuid());
    EXPECT_EQ(placement.priority, given);
    std::vector<int> lowered;
    for (const auto& move : placement.moves) lowered.push_back(move.prio);
    EXPECT_EQ(lowered, lowered_to);
    for (const auto& [id, prio] : moves_undone(placement.moves, p.site))
      EXPECT_EQ(p.site.source_selection(id)->prio, prio);
  }
}

struct Member {
  bool leads;
  std::string compatibility;
  std::vector<PagingSourceType> carried;
};

// The place of the device that is chosen for sipPaging, or why there is none.
std::string chosen_of(const std::vector<Member>& members, std::string connection = "online") {
  AudioSite site{{.sites = {Site{}}}};
  Rows rows;
  for (const auto& [leads, compatibility, carried] : members) {
    const Uuid id = random_uuid();
    site.devices.push_back(
        {.id = id, .status = {.connection_state = connection, .compatibility_status = compatibility}});
    if (leads) site.sites[0].leader.id = id;
    for (const PagingSourceType type : carried) rows.push_back({{.device_id = id, .source_type = type}});
  }
  const auto device = Availabilities(site, rows).select_intermediary_device(SipPaging, {});
  return device ? std::to_string(site.device(*device) - site.devices.data()) : device.error().message;
}

TEST(Auto, PrefersTheDeviceWithTheLeastToDo) {
  const Member best_first[] = {
      {false, "normal", {QuirnMediaClip}},
      {false, "normal", {LineIn}},
      {false, "lts", {}},
      {false, "lts", {QuirnTalkback}},
      {true, "normal", {}},
      {true, "normal", {QuirnPaging}},
      {false, "normal", {LineIn, QuirnPaging}},
      {true, "normal", {LineIn, QuirnPaging}},
      {false, "normal", {SipTalkback}},
  };
  for (std::size_t i = 0; i + 1 < std::size(best_first); ++i) {
    if (best_first[i].leads && best_first[i + 1].leads) continue;
    EXPECT_EQ(chosen_of({best_first[i + 1], best_first[i]}), "1") << i;
  }
  EXPECT_EQ(chosen_of({best_first[0], best_first[0]}), "0");
  EXPECT_THAT(chosen_of({best_first[0]}, "offline"), testing::EndsWith("No device provided."));
}

TEST(Availability, TheInputMustBeFree) {
  const Uuid selected = random_uuid(), without = random_uuid(), input = random_uuid();
  const AudioSite site{{.zones = {Zone{.destination_config = Reference()}},
                        .sources = {Source{.type = "HardwareAudioInput0", .id = input, .device = {.id = selected}}},
                        .source_selections = {SourceSelection{.source = {.id = input}}},
                        .destination_configs = {DestinationConfig{.source_selections = {Reference()}}}}};
  const Rows rows;
  const Availabilities availabilities(site, rows);
  const auto kinds = [&](const Uuid& id) {
    return availabilities.build_availability(Device{.id = id}).paging_source_availability;
  };
  EXPECT_EQ(kinds(selected), (AvailableKinds{false, true, true, false, false, true, true}));
  EXPECT_EQ(kinds(without), (AvailableKinds{false, true, true, true, true, true, true}));
}

TEST(CertificateAlias, IsCutBetweenCharactersAndEndsWithoutBlanks) {
  const std::string fill(70, 'x');  // up to the 128th byte
  const auto name_in = [](const std::optional<std::string>& name) { return certificate_alias("CA", name).substr(57); };
  EXPECT_EQ(name_in({}), "(anonymous)");
  EXPECT_EQ(name_in(fill + "more"), "(" + fill);
  EXPECT_EQ(name_in(fill.substr(1) + "é"), "(" + fill.substr(1));
  EXPECT_EQ(name_in(fill.substr(4) + " \u2003more"), "(" + fill.substr(4));
  EXPECT_EQ(name_in("two\r\nlines\u0085here\x7f"), "(two  lines here )");
}

}  // namespace
}  // namespace zoa_edge_api::paging_source
