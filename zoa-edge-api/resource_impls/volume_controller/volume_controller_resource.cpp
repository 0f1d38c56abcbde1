#include "zoa-edge-api/resource_impls/volume_controller/volume_controller_resource.h"

#include "audio_common/logging.h"
#include "zoa-edge-api/api_clients/rpc/audio_site_client/lookups.h"
#include "zoa-edge-api/resource_impls/volume_controller/handle_events.h"
#include "zoa-edge-api/resource_impls/volume_controller/payloads.h"

namespace zoa_edge_api::volume_controller {

namespace {

using Refused = OperationalApiErrorKind;
using Patches = std::vector<std::pair<Uuid, ClassSettingPatch>>;

Operational<VolumeControllerReadProperties> load_site_and_build(const LeaderClient& leader, const Uuid& id) {
  const auto site = leader.read_audio_site_data();
  if (!site) return server_error(site.error().text());
  return build_one(*site, id);
}

Operational<ContentClass> class_of(const AudioSite& site, const Uuid& id) {
  const auto setting = find_class_setting(site, id);
  if (!setting) return refusal(Refused::ResourceInstanceNotFound, setting.error().text());
  return content_class_of_class_setting(**setting);
}

Operational<float> music_maximum(const AudioSite& site, const Uuid& id) {
  const auto controller = build_one(site, id);
  if (!controller) return passed_on(controller);
  // A music controller that can be built has its zone, a calibration zone above that, and a maximum.
  return *music_max_volume(site, *calibration_zone_above(site, controller->targets.front().id));
}

Operational<Patches> local_source_patches(const AudioSite& site, const Uuid& paging, const ClassSettingPatch& patch) {
  const auto config = find_destination_config_by_reference(site, paging);
  if (!config) return server_error(config.error().text());
  Patches patches;
  for (const Reference& reference : (*config)->class_settings) {
    const auto content = class_of(site, reference.id);
    if (!content) return passed_on(content);
    if (*content == ContentClass::LocalSources) patches.emplace_back(reference.id, patch);
  }
  return patches;
}

// What the leader is to be asked, in order. The site is let go before the first request: a leader that hangs must not
// keep one copy of it alive for each client that waits.
Operational<Patches> plan_update(const LeaderClient& leader, const Uuid& id,
                                 const VolumeControllerPatchProperties& wanted) {
  if (wanted.volume && !(*wanted.volume >= 0 && *wanted.volume <= full_volume))
    return refusal(Refused::InvalidPayload, "Volume not in valid range.");
  const auto site = leader.read_audio_site_data();
  if (!site) return server_error(site.error().text());
  const auto content = class_of(*site, id);
  if (!content) return passed_on(content);
  const bool is_music = *content == ContentClass::Music;
  if (!is_music && wanted.muted) return refusal(Refused::InvalidPayload, "Mute not allowed for volume controller.");
  const Operational<float> maximum = is_music ? music_maximum(*site, id) : 0.0f;
  if (!maximum) return passed_on(maximum);

  ClassSettingPatch patch{.mute = wanted.muted};
  if (wanted.volume) patch.gain_offset = gain_of_volume(*wanted.volume, *maximum);
  auto patches = *content == ContentClass::Paging ? local_source_patches(*site, id, patch) : Patches();
  if (patches) patches->emplace_back(id, patch);
  return patches;
}

}  // namespace

VolumeControllerResource::VolumeControllerResource()
    : ApiResource({.name = resource_name, .operational_errors = true}) {}

Task<Reply> VolumeControllerResource::get_instance(RequestContext& context, Uuid id) {
  co_return reply(load_site_and_build(context.leader, id));
}

Task<Reply> VolumeControllerResource::get_collection(RequestContext& context) {
  const auto site = context.leader.read_audio_site_data();
  if (!site) co_return server_error(site.error().text());
  co_return reply(build_all(*site));
}

Task<Reply> VolumeControllerResource::update(RequestContext& context, Uuid id, const RequestBody& body) {
  const auto wanted = parse_body<VolumeControllerPatchProperties>(body);
  if (!wanted) co_return passed_on(wanted);
  if (!wanted->volume && !wanted->muted) co_return reply(load_site_and_build(context.leader, id));

  const auto patches = plan_update(context.leader, id, *wanted);
  if (!patches) co_return passed_on(patches);
  for (const auto& patch : *patches) {
    const auto patched = co_await context.leader.patch_class_setting(patch.first, patch.second);
    if (!patched) co_return server_error(patched.error().text());
  }

  const auto controller = load_site_and_build(context.leader, id);
  if (!controller) co_return passed_on(controller);
  json::Object changed;
  if (wanted->volume) changed.set("volume", controller->volume);
  if (wanted->muted) changed.set("muted", controller->muted);
  context.notify({ResourceChange::replace(instance_path(resource_name, id), std::move(changed))});
  co_return reply(controller);
}

Task<Outcome> VolumeControllerResource::handle_event(RequestContext& context, const AudioSiteNotificationBody& change,
                                                     std::string_view topic) {
  const auto site = context.leader.read_audio_site_data();
  if (!site) co_return server_error("Could not collect audio site data. " + site.error().text());
  auto changes = controller_changes(*site, change, topic);
  if (changes)
    context.notify(std::move(*changes));
  else
    audio_common::log::error("zoa_dezu_api::resource_impls::volume_controller", "Could not handle volume events. {}",
                             changes.error().text());
  co_return Outcome();
}

}  // namespace zoa_edge_api::volume_controller
