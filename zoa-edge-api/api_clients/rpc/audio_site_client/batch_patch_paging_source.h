// A paging source in the site is a zone of its own, that zone's destination config, the one selection in it, and what
// that selects: a device's source, or an external source. Each change of one is one batch for the leader, which holds
// whole or not at all. These functions only make the batches, from a site that was just read; free of state.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "zoa-edge-api/api_clients/rpc/audio_site_client/lookups.h"
#include "zoa-edge-api/records/paging_requests.h"
#include "zoa-edge-api/records/patches.h"
#include "zoa-edge-api/records/rollback.h"

namespace zoa_edge_api {

using Batch = std::vector<JsonPatchEntry>;
using PriorityMoves = std::vector<SourceSelectionIdAndPrio>;

struct SoundSettings {
  std::optional<SoundProfile> sound_profile;
  std::optional<Latency> latency;
};

// What all new paging sources have.
struct NewPagingZone {
  Uuid id;
  std::optional<std::string> nice_name, owner;
  Destinations destinations;
  std::optional<std::int16_t> prio;
  PriorityMoves moves;
  Uuid destination_config = audio_common::random_uuid();
  Uuid selection = audio_common::random_uuid();
};
Batch create_external_paging_source(const NewPagingZone& zone, const ExternalSourceRollbackData& source);
// The device's own selection of the source goes.
Result<Batch> create_audio_site_paging_source(const AudioSite& site, const NewPagingZone& zone, const Uuid& device,
                                              PagingSourceType type, const SoundSettings& sound, double gain_offset);

// What is absent stays as it is.
struct PagingSourceChange {
  Uuid zone;
  PagingSourceType type;
  std::optional<Uuid> device;      // none for an external source
  std::optional<Uuid> new_device;  // of a move
  std::optional<std::string> nice_name;
  SoundSettings sound;
  std::optional<double> gain_offset;
  std::optional<std::int16_t> prio;
  PriorityMoves moves;
  UpdateDestinations destinations;
  UpdateExternalRtpHost host;
};
Result<Batch> update_paging_source(const AudioSite& site, const PagingSourceChange& change);

// Puts back all that the checkpoint holds, with `sound` and `prio` in the place of its settings; the other sources'
// priorities are not its matter. Only what differs from the site is in the batch, and nothing for a zone that is gone.
Result<Batch> revert_paging_source(const AudioSite& site, const undo::RevertUpdatePagingSource& former,
                                   const SoundSettings& sound, std::optional<std::int16_t> prio);

// A device's source goes back to the device's own sink.
Result<Batch> remove_audio_site_paging_source(const AudioSite& site, const Uuid& zone,
                                              const std::optional<Uuid>& device, PagingSourceType type);

// A paging source whose device has left the site, or whose source has; none for any other. Its `source` may be null.
std::optional<ZoneChain> find_stranded_chain(const AudioSite& site, const Uuid& zone, PagingSourceType type);
// What is left of it. No batch can bring that back.
Batch remove_stranded_paging_source(const ZoneChain& chain, PagingSourceType type);

// The walk to the zone's source, and that source's settings.
Result<ZoneChain> find_paging_zone_selection_chain(const AudioSite& site, const Uuid& zone, PagingSourceType type);
SoundSettings sound_settings_of(const ZoneChain& chain);

// By its type alone, whatever uses it now; null when the site shows none.
const Source* find_device_source(const AudioSite& site, const Uuid& device, PagingSourceType type);
// The same, of a source that must be there.
Result<const Source*> find_current_source(const AudioSite& site, const Uuid& device, PagingSourceType type);

// Pieces for other batches; of the settings only those that are given.
void build_source_profile_ops(Batch& batch, const Uuid& source, const SoundSettings& sound,
                              std::optional<double> gain_offset = {});
void build_external_source_update_ops(Batch& batch, const Uuid& source, const SoundSettings& sound,
                                      std::optional<double> gain_offset = {}, const UpdateExternalRtpHost& host = {});
void build_selection_prio_ops(Batch& batch, std::span<const SourceSelectionIdAndPrio> moves);
void build_remove_op(Batch& batch, std::string_view collection, const Uuid& id);

}  // namespace zoa_edge_api
