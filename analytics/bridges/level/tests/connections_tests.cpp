#include <gmock/gmock.h>

#include "analytics/bridges/level/connections.h"

namespace analytics::bridges {
namespace {

std::vector<std::string> source_ids(const Connections& connections) {
  std::vector<std::string> ids;
  for (int index = 0; const auto id = connections.source_id_at(index); ++index) ids.push_back(*id);
  return ids;
}

TEST(Connections, CountInTheHostsOrderHoweverOftenTheyAreAnnounced) {
  Connections connections;
  for (int announced = 0; announced < 2; ++announced) {
    for (const Connections::Connection& connection :
         std::initializer_list<Connections::Connection>{{"0", "/unknown", true},
                                                        {"0", "/a", false},
                                                        {"0", "/a", true},
                                                        {"1", "/b", false},
                                                        {"0", "/b", false},
                                                        {"0", "/b", true}})
      connections.add(connection);
    connections.add_device("/a", "1");
    connections.add_device("/b", "0");
    // An output that follows a connection of its device is dropped; the one that then moves up stays.
    EXPECT_THAT(source_ids(connections),
                testing::ElementsAre("AudioDevice0Input0", "AudioDevice0Input1", "AudioDevice1Input0"));
  }
  EXPECT_EQ(connections.index_of("AudioDevice1Input0.2"), 2);
  for (const char* other : {"AudioDevice2Input0", "AudioDevice1", "AudioDeviceXInput0", ""})
    EXPECT_FALSE(connections.index_of(other));

  connections.remove({"0", "/b", true});
  EXPECT_THAT(source_ids(connections), testing::ElementsAre("AudioDevice0Input0", "AudioDevice1Input0"));
  connections.remove_device("0");
  EXPECT_EQ(connections.index_of("AudioDevice1Input0"), 0);
}

}  // namespace
}  // namespace analytics::bridges
