// Where the site's audio files are kept, and the settings file that says so. Plain values.
#pragma once

#include <cstdint>

#include "json/json.h"

namespace trackvault::tk_shared {

enum class StorageLocation : std::uint8_t { Undecided, Internal, External };
constexpr auto describe(json::As<StorageLocation>) {
  return json::names("StorageLocation", "Undecided", "Internal", "External");
}

// The content of "settings.json".
struct Settings {
  StorageLocation storage_location = StorageLocation::Undecided;

  bool operator==(const Settings&) const = default;
};
constexpr auto describe(json::As<Settings>) {
  return json::record("Settings", json::open, json::member("storage_location", &Settings::storage_location));
}

}  // namespace trackvault::tk_shared
