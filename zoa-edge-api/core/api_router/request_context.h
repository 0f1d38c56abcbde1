// What an operation of a resource works with, and what it leaves for the router to finish. One for each request or
// notification, owned by the router, on the loop's thread.
//
// An operation changes devices and the site itself, each after a checkpoint that says how to undo it. All else is only
// noted here. When it has succeeded, the router commits the rows, and then lets out what it wanted to tell; when it or
// the commit has failed, the router drops all that and replays the checkpoints, newest first.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "audio_common/clock.h"
#include "zoa-edge-api/api_clients/rpc/audio_site_client/leader_client.h"
#include "zoa-edge-api/core/api_router/resource_change.h"
#include "zoa-edge-api/core/db/checkpoint_store.h"
#include "zoa-edge-api/core/db/db_reader.h"
#include "zoa-edge-api/core/db/db_write_list.h"

namespace zoa_edge_api {

// For the external broker, which retains it.
struct ActiveState {
  Uuid paging_source;
  std::optional<bool> active;  // none: the source is gone, and the broker is to forget it
};

class RequestContext {
 public:
  RequestContext(const DbReader& db, LeaderClient& leader, audio_common::Clock& clock, CheckpointStore& checkpoints,
                 std::string_view resource_name)
      : db(db), leader(leader), clock(clock), checkpoints_(checkpoints), resource_name_(resource_name) {}
  RequestContext(const RequestContext&) = delete;

  const DbReader& db;
  LeaderClient& leader;
  audio_common::Clock& clock;
  DbWriteList writes;

  // The text is what the resource's rollback_step will be given. Where it can't be stored the change goes on: it can
  // still be undone, but not after a crash.
  Task<> save_checkpoint(std::string step);

  // One notification to the WebSocket's clients; none for an empty list.
  void notify(std::vector<ResourceChange> changes) { notifications_.push_back(std::move(changes)); }
  void publish_paging_source_active(const Uuid& id, bool active) { states_.push_back({id, active}); }
  void publish_empty_payload(const Uuid& id) { states_.push_back({id}); }
  // What can't be undone: runs after the commit and before the reply, still within the turn, and deals with its own
  // failures. The function is kept until its task has ended.
  void after_commit(std::function<Task<>()> step) { last_steps_.push_back(std::move(step)); }

 private:
  friend class ApiRouter;

  CheckpointStore& checkpoints_;
  std::string_view resource_name_;
  std::vector<TransactionRow> saved_;  // oldest first; id 0: not stored
  std::vector<std::vector<ResourceChange>> notifications_;
  std::vector<ActiveState> states_;
  std::vector<std::function<Task<>()>> last_steps_;
};

}  // namespace zoa_edge_api
