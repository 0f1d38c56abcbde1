#include "zoa-edge-api/resource_impls/volume_controller/payloads.h"

#include <array>
#include <unordered_set>

#include "zoa-edge-api/api_clients/rpc/audio_site_client/lookups.h"

namespace zoa_edge_api::volume_controller {

namespace {

using Controller = VolumeControllerReadProperties;
using Ids = std::unordered_set<Uuid>;

constexpr std::string_view class_names[] = {"music", "paging", "announcements", "advertisements", "localSources"};

// Every site has these two configs; the zones that use them say where announcements and advertisements are heard.
const Uuid announcement_config = *audio_common::parse_uuid("1b5f094c-d64e-5475-b308-19bf6a98ebde");
const Uuid advertisement_config = *audio_common::parse_uuid("024acb6d-6158-58ef-8f2b-61be5622167b");

struct ZoneClassification {
  std::vector<const Zone*> calibration_zones;
  Ids advertisement_zones, announcement_zones, paging_zones, paging_devices;
};

void add_ids(Ids& ids, const std::vector<Reference>& references) {
  for (const Reference& reference : references) ids.insert(reference.id);
}

ZoneClassification classify_zones(const AudioSite& site) {
  ZoneClassification found;
  for (const Zone& zone : site.zones) {
    if (zone.uses_config(announcement_config)) add_ids(found.announcement_zones, zone.child_zones);
    if (zone.uses_config(advertisement_config)) add_ids(found.advertisement_zones, zone.child_zones);
    if (zone.has(ZoneTag::PagingSource)) {
      add_ids(found.paging_zones, zone.child_zones);
      add_ids(found.paging_devices, zone.child_devices);
    }
    if (zone.has(ZoneTag::Calibration)) found.calibration_zones.push_back(&zone);
  }
  return found;
}

// Of a calibration zone's controller. Children that the site lacks have no devices.
std::vector<Reference> targets_of(ContentClass content, const Zone& calibration_zone, const AudioSite& site,
                                  const ZoneClassification& classified) {
  const Ids& heard_in = content == ContentClass::Advertisements  ? classified.advertisement_zones
                        : content == ContentClass::Announcements ? classified.announcement_zones
                                                                 : classified.paging_zones;
  std::vector<Reference> targets;
  for (const Reference& child : calibration_zone.child_zones)
    if (heard_in.contains(child.id)) targets.push_back({ReferenceName::PhysicalZone, child.id});
  if (content != ContentClass::Paging) return targets;

  Ids listed;
  const auto add_devices = [&](const Zone& zone) {
    for (const Reference& device : zone.child_devices) {
      if (classified.paging_devices.contains(device.id) && listed.insert(device.id).second)
        targets.push_back({ReferenceName::Device, device.id});
    }
  };
  for (const Reference& child : calibration_zone.child_zones)
    if (const Zone* zone = site.zone(child.id)) add_devices(*zone);
  add_devices(calibration_zone);
  return targets;
}

std::optional<Controller> volume_from_gain_offset(const ClassSetting* setting, ContentClass content) {
  if (!setting || !setting->gain_offset) return std::nullopt;
  return Controller{.content_classes = {content},
                    .id = setting->id,
                    .muted = setting->mute.value_or(false),
                    .volume = volume_of_gain(*setting->gain_offset)};
}

std::optional<Controller> volume_from_gain_offset_with_max(const ClassSetting& setting, float maximum,
                                                           const Zone& physical_zone) {
  auto controller = volume_from_gain_offset(&setting, ContentClass::Music);
  if (!controller) return std::nullopt;
  controller->allow_mute = true;
  controller->targets = {{ReferenceName::PhysicalZone, physical_zone.id}};
  controller->volume = music_volume_of_gain(*setting.gain_offset, maximum);
  return controller;
}

Operational<Controller> build_music(const AudioSite& site, const ClassSetting& setting, const Zone& physical_zone) {
  const Zone* calibration_zone = calibration_zone_above(site, physical_zone.id);
  if (!calibration_zone) return server_error("Failed to find parent calibration zone");
  const auto maximum = music_max_volume(site, *calibration_zone);
  if (!maximum) return server_error("Failed retrieve max volume");
  auto controller = volume_from_gain_offset_with_max(setting, *maximum, physical_zone);
  if (!controller) return server_error("Failed to build music controller");
  return std::move(*controller);
}

// The class settings of each destination config, by class. One that several configs name is the first one's.
class FiledSettings {
 public:
  explicit FiledSettings(const AudioSite& site) {
    std::unordered_map<Uuid, const ClassSetting*> unfiled(site.class_settings.size());
    for (const ClassSetting& setting : site.class_settings) unfiled[setting.id] = &setting;
    for (const DestinationConfig& config : site.destination_configs) {
      for (const Reference& reference : config.class_settings) {
        const auto taken = unfiled.extract(reference.id);
        const auto content = taken ? content_class_of(*taken.mapped()) : std::nullopt;
        if (content) by_config_[config.id][std::to_underlying(*content)] = taken.mapped();
      }
    }
  }

  bool has_any(const Zone& zone) const {
    return zone.destination_config && by_config_.contains(zone.destination_config->id);
  }
  const ClassSetting* find(const Zone& zone, ContentClass content) const {
    return has_any(zone) ? by_config_.at(zone.destination_config->id)[std::to_underlying(content)] : nullptr;
  }

 private:
  std::unordered_map<Uuid, std::array<const ClassSetting*, std::size(class_names)>> by_config_;
};

Operational<> append_controllers_of(const Zone& calibration_zone, const AudioSite& site,
                                    const ZoneClassification& classified, const FiledSettings& filed,
                                    std::vector<Controller>& all) {
  const ClassSetting* music = filed.find(calibration_zone, ContentClass::Music);
  if (!music || !music->max_volume)
    return server_error("Failed to retrieve max volume from calibration zones music class setting");

  static constexpr std::pair<ContentClass, std::string_view> own_classes[] = {
      {ContentClass::Advertisements, "ads"},
      {ContentClass::Announcements, "announcements"},
      {ContentClass::Paging, "paging"},
  };
  std::vector<Controller> own;
  for (const auto& [content, name] : own_classes) {
    auto controller = volume_from_gain_offset(filed.find(calibration_zone, content), content);
    if (!controller) return server_error(fmt::format("Failed to get volume controller {}", name));
    controller->targets = targets_of(content, calibration_zone, site, classified);
    own.push_back(std::move(*controller));
  }

  for (const Reference& child : calibration_zone.child_zones) {
    const Zone* zone = site.zone(child.id);
    if (!zone) return server_error("Failed to find physical child zone");
    if (!zone->destination_config) return server_error("Failed to get destination config of physical zone");
    const ClassSetting* setting = filed.find(*zone, ContentClass::Music);
    if (!setting) return server_error("Failed to get music class setting");
    auto controller = volume_from_gain_offset_with_max(*setting, *music->max_volume, *zone);
    if (!controller) return server_error("Failed to get volume controller music");
    all.push_back(std::move(*controller));
  }
  std::ranges::move(own, std::back_inserter(all));
  return {};
}

}  // namespace

std::optional<ContentClass> content_class_of(const ClassSetting& setting) {
  if (!setting.content_class) return std::nullopt;
  const auto found = std::ranges::find(class_names, *setting.content_class);
  if (found == std::end(class_names)) return std::nullopt;
  return static_cast<ContentClass>(found - class_names);
}

Operational<ContentClass> content_class_of_class_setting(const ClassSetting& setting) {
  if (!setting.content_class) return server_error("Failed to get class from class setting");
  if (const auto content = content_class_of(setting)) return *content;
  return refusal(OperationalApiErrorKind::ResourceInstanceNotFound, "No content class exist with the requested id.");
}

std::optional<float> music_max_volume(const AudioSite& site, const Zone& calibration_zone) {
  const ZoneChain chain = walk_zone(site, calibration_zone.id);
  if (!chain.config) return std::nullopt;
  for (const ClassSetting& setting : site.class_settings) {
    if (refers_to(chain.config->class_settings, setting.id) && content_class_of(setting) == ContentClass::Music)
      return setting.max_volume;
  }
  return std::nullopt;
}

Operational<Controller> build_one(const AudioSite& site, const Uuid& id) {
  const auto setting =
      std::ranges::find(site.class_settings.rbegin(), site.class_settings.rend(), id, &ClassSetting::id);
  const bool exists = setting != site.class_settings.rend();
  if (exists && !setting->content_class) return server_error("Failed to get class from class setting");
  const auto content = exists ? content_class_of(*setting) : std::nullopt;
  if (!content)
    return refusal(OperationalApiErrorKind::ResourceInstanceNotFound,
                   "No volume controller exists with the requested id.");

  const auto config = find_destination_config_by_reference(site, id);
  const Zone* zone = config ? zone_using_config(site, (*config)->id) : nullptr;
  if (!zone) return server_error("Failed to get zone that references class setting " + text(id));
  if (content == ContentClass::Music) return build_music(site, *setting, *zone);

  if (!zone->has(ZoneTag::Calibration)) return server_error("Zone does not contain the calibration tag");
  auto controller = volume_from_gain_offset(&*setting, *content);
  if (!controller) return server_error("Failed to build volume controller");
  if (content == ContentClass::LocalSources) return server_error("Unhandled content class LocalSources");
  const auto is_missing = [&](const Reference& child) { return !site.zone(child.id); };
  if (content == ContentClass::Paging && std::ranges::any_of(zone->child_zones, is_missing))
    return server_error("Failed to find child physical zone");
  controller->targets = targets_of(*content, *zone, site, classify_zones(site));
  return std::move(*controller);
}

Operational<std::vector<Controller>> build_all(const AudioSite& site) {
  const ZoneClassification classified = classify_zones(site);
  const FiledSettings filed(site);
  std::vector<Controller> all;
  for (const Zone* zone : classified.calibration_zones) {
    if (!filed.has_any(*zone)) continue;
    if (const auto appended = append_controllers_of(*zone, site, classified, filed, all); !appended)
      return passed_on(appended);
  }
  return all;
}

}  // namespace zoa_edge_api::volume_controller
