// The enumerations of the configuration, with the texts by which its file and its interface name them.
#pragma once

#include <array>
#include <optional>
#include <string_view>

namespace castwarden {

enum class ClockType { System };
enum class LatencyProfile { Normal, Low, UltraLow };
enum class SourceType { Multicast, Internal };
enum class MulticastCodec { Pcma, Pcmu };
enum class SourceState { Inactive, Active, Muted };

constexpr auto texts(ClockType) { return std::array{"system"}; }
constexpr auto texts(LatencyProfile) { return std::array{"Normal", "Low", "UltraLow"}; }
constexpr auto texts(SourceType) { return std::array{"Multicast", "Internal"}; }
constexpr auto texts(MulticastCodec) { return std::array{"PCMA", "PCMU"}; }
constexpr auto texts(SourceState) { return std::array{"Inactive", "Active", "Muted"}; }

template <class Enum>
constexpr const char* api_enum_to_string(Enum value) {
  return texts(value)[std::size_t(value)];
}

template <class Enum>
constexpr std::optional<Enum> api_enum_from_string(std::optional<std::string_view> text) {
  const auto all = texts(Enum{});
  for (std::size_t value = 0; value < all.size(); ++value)
    if (text == all[value]) return Enum(value);
  return std::nullopt;
}

}  // namespace castwarden
