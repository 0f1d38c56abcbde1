#include <gtest/gtest.h>

#include "zoa-edge-api/api_clients/rpc/audio_site_client/lookups.h"

namespace zoa_edge_api {
namespace {

TEST(Lookups, TheWalkSaysWhichStepFailed) {
  const Uuid zone{{1}}, config{{2}}, selection{{3}}, source{{4}};
  AudioSiteData data;
  const auto failure = [&] {
    const AudioSite site(data);
    const auto chain = find_external_source_of_zone(site, zone);
    EXPECT_EQ(zone_source_flag(site, zone), chain.has_value());
    return chain ? "" : chain.error().message;
  };
  EXPECT_EQ(failure(), "Paginig zone " + text(zone) + " is missing.");
  data.zones = {{.id = zone}};
  EXPECT_EQ(failure(), "Paging zone " + text(zone) + " is missing a destination config.");
  data.zones[0].destination_config = Reference{.id = config};
  EXPECT_EQ(failure(), "Unable to find destination config " + text(config));
  data.destination_configs = {{.id = config}};
  EXPECT_EQ(failure(), "sourceSelections is empty");
  data.destination_configs[0].source_selections = {{.id = zone}, {.id = selection}};
  EXPECT_EQ(failure(), "Unable to find source selection " + text(zone));
  data.source_selections = {{selection, {.id = source}}};  // the first that is there
  EXPECT_EQ(failure(), "Unable to find external source " + text(source));
  data.external_sources = {{.id = source, .status = SourceStatus{.active = true}}, {.id = source}};
  EXPECT_EQ(failure(), "");
}

}  // namespace
}  // namespace zoa_edge_api
