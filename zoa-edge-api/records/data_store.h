// The site's data store, where the paging defaults stood before this service kept them. Only the upgrade reads it.
#pragma once

#include <optional>

#include "zoa-edge-api/records/site_values.h"

namespace zoa_edge_api {

struct DataStoreLatency {
  std::optional<Latency> paging;
};
constexpr auto describe(json::As<DataStoreLatency>) {
  return json::record("DataStoreLatency", json::open, json::member("paging", &DataStoreLatency::paging));
}

struct DataStoreSound {
  std::optional<SoundProfile> paging;
};
constexpr auto describe(json::As<DataStoreSound>) {
  return json::record("DataStoreSound", json::open, json::member("paging", &DataStoreSound::paging));
}

struct DataStoreProfiles {
  std::optional<DataStoreLatency> latency;
  std::optional<DataStoreSound> sound;
};
constexpr auto describe(json::As<DataStoreProfiles>) {
  return json::record("DataStoreProfiles", json::open, json::member("latency", &DataStoreProfiles::latency),
                      json::member("sound", &DataStoreProfiles::sound));
}

struct DataStoreData {
  std::optional<DataStoreProfiles> audio_profiles;
};
constexpr auto describe(json::As<DataStoreData>) {
  return json::record("DataStoreData", json::open, json::member("audioProfiles", &DataStoreData::audio_profiles));
}

struct DataStore {
  DataStoreData data;
};
constexpr auto describe(json::As<DataStore>) {
  return json::record("DataStore", json::open, json::member("SonveraDezu", &DataStore::data));
}

}  // namespace zoa_edge_api
