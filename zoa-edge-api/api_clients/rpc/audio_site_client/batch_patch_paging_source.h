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
  bool is_put_back = false;  // what others use of it is still there, and stays as it is
};
Batch create_external_paging_source(const AudioSite& site, const NewPagingZone& zone,
                                    const ExternalSourceRollbackData& source);
// The device's own selection of the source goes.
Result<Batch> create_audio_site_paging_source(const AudioSite& site, const NewPagingZone& zone, const Uuid& device,
                                              PagingSourceType type, const SoundSettings& sound, double gain_offset);

// What is absent stays as it is.
struct PagingSourceChange {
  std::optional<Uuid> new_device;  // of a move
  std::optional<std::string> nice_name;
  SoundSettings sound;
  std::optional<double> gain_offset;
  std::optional<std::int16_t> prio;
  PriorityMoves moves;
  UpdateDestinations destinations;
  UpdateExternalRtpHost host;
};
// The chain is whole.
Result<Batch> update_paging_source(const AudioSite& site, const ZoneChain& chain, const PagingSourceChange& change);

// Puts back all that the checkpoint holds, with `sound` and `prio` in the place of its settings; the other sources'
// priorities are not its matter. Only what differs from the site is in the batch, and nothing for a zone that is gone.
Result<Batch> revert_paging_source(const AudioSite& site, const undo::RevertUpdatePagingSource& former,
                                   const SoundSettings& sound, std::optional<std::int16_t> prio);

// The zone goes, and all that nobody else needs then; a device's source that no other zone plays goes back to its
// device. Whatever others have removed is no matter. Where the way to the source is lost, device and type tell it.
Batch remove_audio_site_paging_source(const AudioSite& site, const Uuid& zone, const std::optional<Uuid>& device,
                                      PagingSourceType type);

SoundSettings sound_settings_of(const ZoneChain& chain);

// A source that is to be taken: by its type alone, whatever uses it now; null when the site shows none.
const Source* find_device_source(const AudioSite& site, const Uuid& device, PagingSourceType type);

// Pieces for other batches; of the settings only those that are given.
void build_sound_ops(Batch& batch, const ZoneChain& chain, const SoundSettings& sound,
                     std::optional<double> gain_offset = {});
void build_selection_prio_ops(Batch& batch, std::span<const SourceSelectionIdAndPrio> moves);

}  // namespace zoa_edge_api
