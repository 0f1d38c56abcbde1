// Volume controllers, built from the site on every read: one for the music of each physical zone, and for each
// calibration zone one each for advertisements, announcements and paging. A controller's id is that of the class
// setting which it drives. Free of state.
#pragma once

#include <optional>
#include <vector>

#include "zoa-edge-api/api_clients/rpc/audio_site_client/audio_site.h"
#include "zoa-edge-api/resource_impls/volume_controller/scale.h"

namespace zoa_edge_api::volume_controller {

inline constexpr std::string_view resource_name = "volumeControllers";

// Local sources have no controller: they follow paging.
enum class ContentClass : std::uint8_t { Music, Paging, Announcements, Advertisements, LocalSources };
constexpr auto describe(json::As<ContentClass>) {
  return json::names("ContentClass", "music", "paging", "announcements", "advertisements", "localSources");
}

struct VolumeControllerReadProperties {
  bool allow_mute = false;
  std::vector<ContentClass> content_classes;  // always one
  Uuid id;
  float max_volume = full_volume;
  float min_volume = 0;
  bool muted = false;
  std::vector<Reference> targets;
  float volume = 0;
};
constexpr auto describe(json::As<VolumeControllerReadProperties>) {
  using json::member;
  using C = VolumeControllerReadProperties;
  return json::record("VolumeControllerReadProperties", json::open, member("allowMute", &C::allow_mute),
                      member("contentClasses", &C::content_classes), member("id", &C::id),
                      member("maxVolume", &C::max_volume), member("minVolume", &C::min_volume),
                      member("muted", &C::muted), member("targets", &C::targets), member("volume", &C::volume));
}

struct VolumeControllerPatchProperties {
  std::optional<float> volume;
  std::optional<bool> muted;
};
constexpr auto describe(json::As<VolumeControllerPatchProperties>) {
  using P = VolumeControllerPatchProperties;
  return json::record("VolumeControllerPatchProperties", json::open, json::member("volume", &P::volume),
                      json::member("muted", &P::muted));
}

std::optional<ContentClass> content_class_of(const ClassSetting& setting);  // empty without a class that we know
Operational<ContentClass> content_class_of_class_setting(const ClassSetting& setting);

// In dB, from the zone's own music class setting.
std::optional<float> music_max_volume(const AudioSite& site, const Zone& calibration_zone);

Operational<VolumeControllerReadProperties> build_one(const AudioSite& site, const Uuid& id);
// For each calibration zone its music controllers, then advertisements, announcements and paging.
Operational<std::vector<VolumeControllerReadProperties>> build_all(const AudioSite& site);

}  // namespace zoa_edge_api::volume_controller
