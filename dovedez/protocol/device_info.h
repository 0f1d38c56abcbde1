// What the accessory says of itself, as a plain value: who only shows it needs no protobuf.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace dovedez::protocol {

struct FirmwareInfo {
  std::string version, hwid;
  std::uint32_t crc = 0;
};

struct DeviceInfo {
  std::optional<FirmwareInfo> firmware;
  std::uint32_t rev_id = 0, dev_id = 0;
  std::array<std::uint32_t, 3> unique_id{};  // zeros for words that weren't sent

  // The lines "dev_id=", "rev_id=" and "unique_id=".
  std::string identity_lines() const;
};

}  // namespace dovedez::protocol
