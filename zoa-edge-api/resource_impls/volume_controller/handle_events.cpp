#include "zoa-edge-api/resource_impls/volume_controller/handle_events.h"

#include "audio_common/logging.h"
#include "base/text.h"
#include "zoa-edge-api/api_clients/rpc/audio_site_client/lookups.h"
#include "zoa-edge-api/resource_impls/volume_controller/payloads.h"

namespace zoa_edge_api::volume_controller {

namespace {

namespace log = audio_common::log;
using Changes = std::vector<ResourceChange>;
using Value = std::optional<json::Value>;

constexpr std::string_view log_target = "zoa_dezu_api::resource_impls::volume_controller::handle_events";

ResourceChange new_member(const Uuid& id, std::string member, json::Value value) {
  return ResourceChange::replace(instance_path(resource_name, id), json::Object{{std::move(member), std::move(value)}});
}

std::unexpected<CallServiceError> missing_value() { return internal_error("Missing changes in envelope."); }

Result<Changes> added(const AudioSite& site, const Uuid& id, const Value& value) {
  if (!value) {
    log::error(log_target, "Missing value from params");
    return Changes();
  }
  const auto setting = json::read<ClassSetting>(*value);
  if (!setting) return internal_error("{}", setting.error().message());
  const auto content = content_class_of(*setting);
  // Music with a maximum is a calibration zone's own.
  if (!content || content == ContentClass::LocalSources || (content == ContentClass::Music && setting->max_volume))
    return Changes();
  const auto controller = build_one(site, id);
  if (controller) return Changes{ResourceChange::add(instance_path(resource_name, id), json::value(*controller))};
  log::error(log_target, "Error from add: {}", controller.error().message);
  return Changes();
}

Result<float> maximum_of(const AudioSite& site, const ClassSetting& setting) {
  if (content_class_of(setting) != ContentClass::Music) return 0.0f;
  const auto calibration_zone = find_calibration_zone_of_physical_zone(site, setting.id);
  if (!calibration_zone) return passed_on(calibration_zone);
  if (const auto maximum = music_max_volume(site, **calibration_zone)) return *maximum;
  return internal_error("Faild to retrieve max volume");
}

Result<Changes> gain_changed(const AudioSite& site, const Uuid& id, const Value& value) {
  const ClassSetting* setting = site.class_setting(id);
  if (!setting) return internal_error("Could not find classSetting");
  const auto maximum = maximum_of(site, *setting);
  if (!maximum) return passed_on(maximum);
  if (!value) return missing_value();
  const auto gain = value->number();
  if (!gain) return internal_error("Could not parse gainOffset.");
  return Changes{new_member(id, "volume", volume_of_gain(static_cast<float>(*gain), *maximum))};
}

// Every music volume under the calibration zone reads differently now.
Result<Changes> maximum_changed(const AudioSite& site, const Uuid& id, const Value& value) {
  const auto config = find_destination_config_by_reference(site, id);
  if (!config) return passed_on(config);
  const auto calibration_zone = find_calibration_zone_by_destination_config(site, (*config)->id);
  if (!calibration_zone) return passed_on(calibration_zone);
  const auto maximum = value ? value->number() : std::nullopt;

  Changes changes;
  for (const Reference& child : (*calibration_zone)->child_zones) {
    const auto chain = find_zone_destination_config(site, child.id);
    if (!chain) return passed_on(chain);
    for (const Reference& reference : chain->config->class_settings) {
      const ClassSetting* setting = site.class_setting(reference.id);
      if (!setting) return internal_error("ClassSetting {} is missing.", text(reference.id));
      if (!maximum || !setting->gain_offset) continue;
      const float volume = volume_of_gain(*setting->gain_offset, static_cast<float>(*maximum));
      changes.push_back(new_member(setting->id, "volume", volume));
    }
  }
  return changes;
}

}  // namespace

Result<Changes> controller_changes(const AudioSite& site, const AudioSiteNotificationBody& change,
                                   std::string_view topic) {
  const auto segments = base::split(topic, '/');
  if (segments.size() != 4 && segments.size() != 5)
    return internal_error("Failed to parse incoming MQTT path. {}", topic);
  const auto id = audio_common::parse_uuid(segments[3]);
  if (!id) return internal_error("Error from parse resource id: {}", id.error().message());
  if (segments[2] != "classSettings") return Changes();

  if (change.op == PatchOperation::Remove) return Changes{ResourceChange::remove(instance_path(resource_name, *id))};
  if (change.op == PatchOperation::Add) return added(site, *id, change.value);
  const std::string_view member = segments.size() == 5 ? segments[4] : "";
  if (member == "gainOffset") return gain_changed(site, *id, change.value);
  if (member == "maxVolume") return maximum_changed(site, *id, change.value);
  if (member != "mute") return Changes();
  if (!change.value) return missing_value();
  return Changes{new_member(*id, "muted", *change.value)};
}

}  // namespace zoa_edge_api::volume_controller
