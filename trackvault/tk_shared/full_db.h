// The store's whole content as one record: what "db.json" holds, and the database section of the server report.
//
// Records are shared, not copied: a FullDB is copied in the time of its ids, and a copy stays as it is while
// the original goes on changing (`changeable`). So a snapshot can be written out by another thread.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "audio_common/content_ids.h"
#include "json/json.h"
#include "trackvault/tk_shared/player.h"
#include "trackvault/tk_shared/stream.h"
#include "trackvault/tk_shared/track.h"
#include "trackvault/tk_shared/tracklist.h"
#include "trackvault/tk_shared/trigger_action.h"

namespace trackvault::tk_shared {

// Records by id, in ascending order of the ids.
template <class Id, class Record>
using Records = std::map<Id, std::shared_ptr<const Record>, std::less<>>;

using Players = Records<std::string, PlayerInstance>;
using Tracklists = Records<TracklistId, Tracklist>;
using Tracks = Records<TrackId, Track>;
using Streams = Records<WebRadioId, Stream>;
using TriggerActions = Records<std::string, TriggerAction>;

struct FullDB {
  static constexpr std::int64_t current_version = 6;

  std::int64_t version = current_version;
  Players players;
  Tracklists tracklists;
  Tracks tracks;
  Streams streams;
  TriggerActions trigger_actions;
  std::optional<Proxy> default_proxy;
  bool allow_api_calls_over_external_mqtt = false;

  static FullDB fresh();  // a new site's content: the three reserved tracklists, as empty libraries
};
constexpr auto describe(json::As<FullDB>) {
  return json::record("FullDB", json::closed, json::member("version", &FullDB::version),
                      json::member("players", &FullDB::players), json::member("tracklists", &FullDB::tracklists),
                      json::member("tracks", &FullDB::tracks), json::member("streams", &FullDB::streams),
                      json::member("triggerActions", &FullDB::trigger_actions),
                      json::member("defaultProxy", &FullDB::default_proxy),
                      json::member("allowApiCallsOverExternalMqtt", &FullDB::allow_api_calls_over_external_mqtt));
}

template <class Record>
std::shared_ptr<const Record> share(Record record) {
  return std::make_shared<Record>(std::move(record));
}

// The record for changing: itself, or a copy where another FullDB shares it. For the thread that owns the
// FullDB; others may only let go of theirs meanwhile.
template <class Record>
Record& changeable(std::shared_ptr<const Record>& shared) {
  if (shared.use_count() > 1) shared = std::make_shared<Record>(*shared);
  // The last reader elsewhere has finished before its count went down.
  std::atomic_thread_fence(std::memory_order_acquire);
  return const_cast<Record&>(*shared);  // every record is made by make_shared<Record>
}

}  // namespace trackvault::tk_shared
