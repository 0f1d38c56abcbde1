// The store object: the one owner of everything that the store knows while it runs. Clients' calls, the scheduler's
// messages, players' questions and the storage side's findings all end here.
//
// All of it belongs to the loop's thread, which is the store's serial executor: a call that changes something does so
// in one step, without waiting in between, and tells the subscribers before the next step begins. So nobody needs a
// lock, and a player is answered at once whatever else is going on. What does take time (a disk, the bus, the center)
// is waited for behind the step or in a task of its own.
//
// Made by the start-up (run_store), which awaits stop() before it lets go of it.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "audio_common/clock.h"
#include "audio_common/task.h"
#include "http/json_rpc.h"
#include "trackvault/content_store/api_call.h"
#include "trackvault/storage/track_storage.h"
#include "trackvault/tk_shared/capabilities.h"
#include "trackvault/tk_shared/full_state.h"
#include "trackvault/tk_shared/scheduling.h"

namespace trackvault::content_store {

using audio_common::Task;
using storage::Result;

// A message of the scheduler: the complete set of ongoing states, or one trigger.
using SchedulerInput = std::variant<SchedulerStates, TriggerMessage>;

// Takes what the store offers to the scheduler, each time anew and complete. Must not wait.
using CapabilitiesSink = std::function<void(Capabilities)>;

struct TrackFile {
  std::string path;
  std::string filename;  // as the track's sender called it
};

class Trackvault {
 public:
  // --- the web API
  // Ends when the call has been carried out and the subscribers were told.
  Task<Result<void>> execute_api_call(ApiCall call);
  // A snapshot: cheap to take, and any thread may make JSON of it.
  FullState full_state() const;
  // The client gets the whole state, then every change; the number is for remove_subscriber. Ends when the state has
  // been given to the client, so that no reply can go ahead of it.
  Task<std::uint32_t> add_subscriber(std::shared_ptr<http::Outgoing> client);
  void remove_subscriber(std::uint32_t number);
  Result<TrackFile> track_file_for_download(const TrackId& id) const;
  // Uploads and the center's content go there directly.
  storage::TrackStorage& track_storage();

  // --- the scheduling link
  // Replaces an earlier one. It is called first when the site id is known.
  void set_capabilities_sink(CapabilitiesSink sink);
  void on_site_id_known(std::string site_id);
  void on_scheduler_trigger(SchedulerInput input);
  // Deletes everything the store has, then ends the program.
  Task<> on_site_deleted();
};

}  // namespace trackvault::content_store
