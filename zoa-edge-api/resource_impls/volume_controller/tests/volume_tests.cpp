#include <gtest/gtest.h>

#include "zoa-edge-api/resource_impls/volume_controller/handle_events.h"
#include "zoa-edge-api/resource_impls/volume_controller/payloads.h"

namespace zoa_edge_api::volume_controller {
namespace {

TEST(Scale, GainsAndVolumes) {
  const std::pair<float, float> cases[] = {
      {volume_of_gain(-30), 50},
      {volume_of_gain(-60), 0},
      {volume_of_gain(3), 100},
      {volume_of_gain(-30, 2), 50},
      {music_volume_of_gain(-30, 2), 0},
      {music_volume_of_gain(-40, -10), 40},
      {music_volume_of_gain(-5, -10), 110},
      {music_volume_of_gain(-5, -70), 0},
      {gain_of_volume(0), -96},
      {gain_of_volume(50, -10), -35},
      {gain_of_volume(100, -10), -10},
      {gain_of_volume(100, 2), 0},
      {gain_of_volume(100, -60), -96},
  };
  for (int row = 0; const auto& [found, expected] : cases) EXPECT_FLOAT_EQ(found, expected) << "row " << row++;
}

// Class settings: 10 to 14 the calibration zone's, in the order of the classes; 21 and 22 the music of zones 1 and 2.
// Every zone's config has its own id. Paging is heard in zone 1 and on device 30, announcements in zone 2.
Uuid id(std::uint8_t number) { return {{number}}; }
std::vector<Reference> links(std::initializer_list<std::uint8_t> numbers) {
  std::vector<Reference> references;
  for (const std::uint8_t number : numbers) references.emplace_back().id = id(number);
  return references;
}
AudioSiteData sample() {
  const auto zone = [](std::uint8_t number, ZoneTag tag, std::vector<Reference> zones, std::vector<Reference> devices) {
    return Zone{.tags = {tag},
                .id = id(number),
                .child_zones = zones,
                .child_devices = devices,
                .destination_config = Reference{.id = id(number)}};
  };
  AudioSiteData data{
      .zones = {zone(1, ZoneTag::Physical, {}, links({30, 31})), zone(2, ZoneTag::Physical, {}, links({30})),
                zone(3, ZoneTag::Calibration, links({1, 2}), links({30})),
                zone(4, ZoneTag::PagingSource, links({1}), links({30})),
                zone(5, ZoneTag::InternalCreated, links({2}), {})},
      .destination_configs = {{id(1), {}, links({21})},
                              {id(2), {}, links({22})},
                              {id(3), {}, links({10, 11, 12, 13, 14})}},
      .class_settings = {{id(10), "music", 0, {}, -10},
                         {id(11), "paging", -40},
                         {id(12), "announcements", -30},
                         {id(13), "advertisements", -96},
                         {id(14), "localSources", -40},
                         {id(21), "music", -40, true},
                         {id(22), "music", -10}}};
  data.zones[4].destination_config->id = audio_common::parse_uuid("1b5f094c-d64e-5475-b308-19bf6a98ebde").value();
  return data;
}

TEST(Controllers, AllOfThemAgreeWithEachAlone) {
  const AudioSite site(sample());
  std::string summary;
  const auto all = build_all(site).value();
  for (const auto& controller : all) {
    EXPECT_EQ(json::compact(build_one(site, controller.id).value()), json::compact(controller));
    summary +=
        fmt::format("{}={}{}", controller.id.bytes[0], json::compact(controller.volume), controller.muted ? "m" : "");
    for (const Reference& target : controller.targets)
      summary += fmt::format(" {}{}", json::compact(target.type)[1], target.id.bytes[0]);
    summary += "; ";
  }
  EXPECT_EQ(summary, "21=40.0m p1; 22=100.0 p2; 13=0.0; 12=50.0 p2; 11=33.333336 p1 d30; ");
  EXPECT_EQ(json::compact(*json::value(all.back()).find("volume")), "33.333335876464844");
}

TEST(Controllers, ABrokenSiteSaysWhatIsMissing) {
  struct Case {
    void (*damage)(AudioSiteData&);
    std::uint8_t controller;
    std::string_view alone, all;
  };
  const Case cases[] = {
      {[](auto&) {}, 14, "Unhandled content class LocalSources", ""},
      {[](auto&) {}, 10, "Failed to find parent calibration zone", ""},
      {[](auto& d) { d.class_settings[5].content_class = "Music"; }, 21,
       "No volume controller exists with the requested id.", "Failed to get music class setting"},
      {[](auto& d) { d.class_settings[0].max_volume.reset(); }, 21, "Failed retrieve max volume",
       "Failed to retrieve max volume from calibration zones music class setting"},
      {[](auto& d) { d.class_settings[3].gain_offset.reset(); }, 13, "Failed to build volume controller",
       "Failed to get volume controller ads"},
      {[](auto& d) { d.zones.erase(d.zones.begin()); }, 11, "Failed to find child physical zone",
       "Failed to find physical child zone"},
      {[](auto& d) { d.zones[2].tags.clear(); }, 12, "Zone does not contain the calibration tag", ""},
  };
  for (const Case& one : cases) {
    AudioSiteData data = sample();
    one.damage(data);
    const AudioSite site(std::move(data));
    const auto alone = build_one(site, id(one.controller));
    const auto all = build_all(site);
    EXPECT_EQ(alone ? "" : alone.error().message, one.alone);
    EXPECT_EQ(all ? "" : all.error().message, one.all);
  }
}

TEST(Notifications, WhatClientsAreTold) {
  using enum PatchOperation;
  const AudioSite site(sample());
  const auto told = [&](PatchOperation op, std::uint8_t setting, std::string member, std::optional<json::Value> value) {
    auto changes = controller_changes(site, {op, "", value}, "z/s/classSettings/" + text(id(setting)) + member);
    if (!changes) return changes.error().message.substr(0, 35);
    std::string summary;
    for (const auto& [kind, path, content] : flatten_patch_operations(std::move(*changes)))
      summary += fmt::format("{} {}{} {};", json::compact(kind), path.substr(18, 2), path.substr(54),
                             kind == Replace ? json::compact(content) : "");
    return summary;
  };
  const auto record = [&](std::size_t index) { return json::value(site.class_settings[index]); };
  const std::pair<std::string, std::string> cases[] = {
      {told(Replace, 11, "/gainOffset", -30), R"("replace" 0b/volume 50.0;)"},
      {told(Replace, 21, "/gainOffset", -35), R"("replace" 15/volume 50.0;)"},
      {told(Replace, 21, "/mute", true), R"("replace" 15/muted true;)"},
      {told(Replace, 10, "/maxVolume", -20), R"("replace" 15/volume 50.0;"replace" 16/volume 125.0;)"},
      {told(Replace, 21, "", true), ""},
      {told(Remove, 99, "/mute", {}), R"("remove" 63 ;)"},
      {told(Add, 21, "", record(5)), R"("add" 15 ;)"},
      {told(Add, 10, "", record(0)), ""},
      {told(Add, 14, "", record(4)), ""},
      {told(Add, 21, "", json::Object{}), "missing field `id`"},
      {told(Replace, 21, "/gainOffset", "loud"), "Could not parse gainOffset."},
      {told(Replace, 21, "/mute", {}), "Missing changes in envelope."},
      {told(Replace, 99, "/gainOffset", 0), "Could not find classSetting"},
      {told(Replace, 21, "/mute/more", true), "Failed to parse incoming MQTT path."},
  };
  for (const auto& [found, expected] : cases) EXPECT_EQ(found, expected);
}

}  // namespace
}  // namespace zoa_edge_api::volume_controller
