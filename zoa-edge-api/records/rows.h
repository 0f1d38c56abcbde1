// The rows of the two databases. Every blob is the compact JSON text of a record. Plain values.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "zoa-edge-api/records/site_values.h"

namespace zoa_edge_api {

struct PagingSourceRow {
  Uuid id;  // stored as its 16 bytes
  std::string blob;
};

struct CollectionRow {
  std::string id;
  std::optional<std::string> blob;
};

struct TransactionRow {
  std::int64_t id = 0;
  std::string resource_name;
  std::string blob;  // may hold passwords: never logged
};

// The row "version" of zoa_dezu_system.
enum class DataVersion : std::uint8_t { V1, R1, R2 };
constexpr auto describe(json::As<DataVersion>) { return json::names("DataVersion", "V1", "R1", "R2"); }
inline constexpr DataVersion current_data_version = DataVersion::R2;

// The row "common" of mqtt.
struct MqttCommonDbData {
  std::uint32_t sequence_number = 0;  // of the last event
};
constexpr auto describe(json::As<MqttCommonDbData>) {
  return json::record("MqttCommonDbData", json::open,
                      json::member("sequence_number", &MqttCommonDbData::sequence_number));
}

}  // namespace zoa_edge_api
