#include "zoa-edge-api/resource_impls/audio_session/audio_session_resource.h"

#include "zoa-edge-api/api_clients/rpc/audio_site_client/lookups.h"
#include "zoa-edge-api/records/paging_kinds.h"
#include "zoa-edge-api/resource_impls/paging_source/instances.h"

namespace zoa_edge_api::audio_session {

namespace {

struct AudioSessionReadProperties {
  Uuid id;
  std::string type;
  std::optional<Uuid> intermediary_device;
  std::optional<std::vector<Uuid>> targets;  // zones, then devices; a two-way session has none
  std::optional<std::int16_t> prio;
  std::optional<std::string> nice_name;
  std::optional<std::uint16_t> port;
  std::optional<audio_common::MulticastAddress> multicast_address;
};
constexpr auto describe(json::As<AudioSessionReadProperties>) {
  using json::member, json::omitted;
  using S = AudioSessionReadProperties;
  return json::record("AudioSessionReadProperties", json::open, member("id", &S::id), member("type", &S::type),
                      member("intermediaryDevice", &S::intermediary_device, omitted),
                      member("targets", &S::targets, omitted), member("prio", &S::prio, omitted),
                      member("niceName", &S::nice_name, omitted), member("port", &S::port, omitted),
                      member("multicastAddress", &S::multicast_address, omitted));
}

Operational<AudioSessionReadProperties> build_audio_session(const AudioSite& site, const paging_source::Row& row) {
  const PagingKind& kind = kind_of(row.source_type);
  const auto chain = kind.is.external ? find_external_source_of_zone(site, row.zone_id)
                                      : find_zone_source_selection(site, row.zone_id);
  if (!chain) {
    paging_source::log_unshown(row, chain.error());
    return server_error(chain.error().text());
  }

  AudioSessionReadProperties session{.id = row.id,
                                     .type = std::string(kind.session_type),
                                     .prio = chain->selection->prio,
                                     .nice_name = chain->zone->nice_name};
  if (!kind.is.external) session.intermediary_device = row.device_id;
  if (!kind.is.talkback) {
    session.targets = collect_record_ids(chain->zone->child_zones);
    for (const Reference& device : chain->zone->child_devices) session.targets->push_back(device.id);
  }
  if (kind.is.external) {
    session.port = chain->external_source->host().port;
    session.multicast_address = chain->external_source->host().address;
  }
  return session;
}

}  // namespace

Task<Reply> AudioSessionResource::get_instance(RequestContext& context, Uuid id) {
  const auto row = paging_source::get(context.db, id);
  if (!row) co_return refusal(OperationalApiErrorKind::ResourceInstanceNotFound, row.error().text());
  const auto site = context.leader.read_audio_site_data();
  if (!site) co_return server_error(site.error().text());
  co_return reply(build_audio_session(*site, *row));
}

Task<Reply> AudioSessionResource::get_collection(RequestContext& context) {
  const auto rows = paging_source::get_all(context.db);
  if (!rows) co_return server_error(rows.error().text());
  const auto site = context.leader.read_audio_site_data();
  if (!site) co_return server_error(site.error().text());
  std::vector<AudioSessionReadProperties> sessions;
  for (const paging_source::Row& row : *rows) {
    auto session = build_audio_session(*site, row);
    if (!session) co_return passed_on(session);
    sessions.push_back(std::move(*session));
  }
  co_return json::pretty(sessions);
}

}  // namespace zoa_edge_api::audio_session
