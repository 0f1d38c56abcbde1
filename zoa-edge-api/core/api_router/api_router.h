// Runs the resources' operations and finishes them: commit and tell, or roll back. Owned by the service, on the loop's
// thread; an operation runs in its caller's task.
//
// Changes of a resource that takes turns run one at a time, first come. A turn waits for the leader and for devices, so
// nothing else may wait for a turn, except a read that has failed because it saw one half done. A turn whose task is
// cancelled leaves its checkpoints to the next replay.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "zoa-edge-api/core/api_router/api_resource.h"
#include "zoa-edge-api/core/db/db_manager.h"

namespace zoa_edge_api {

struct ResourceOperation {
  enum class Kind : std::uint8_t { GetInstance, GetCollection, Create, Replace, Update, UpdateCollection, Delete };
  Kind kind;
  Uuid id;
  RequestBody body;
};

// Where an operation's news go once it holds.
struct Outlets {
  std::function<void(std::vector<ResourceChange>)> notify;
  std::function<void(const ActiveState&)> publish;
  std::function<void()> turn_ended;
};

class ApiRouter {
 public:
  using Resources = std::vector<std::unique_ptr<ApiResource>>;

  ApiRouter(audio_common::asio::any_io_executor executor, Resources resources, DbManager& db,
            CheckpointStore& checkpoints, LeaderClient& leader, audio_common::Clock& clock, Outlets outlets);

  ApiResource* find(std::string_view name) const;
  ApiResource* follower_of(std::string_view collection) const;

  Task<Reply> handle_request(ApiResource& resource, const ResourceOperation& operation);
  // These log their failures.
  Task<bool> handle_event(ApiResource& resource, const AudioSiteNotificationBody& change, std::string_view topic);
  Task<bool> catch_up();  // whether every resource could
  Task<> replay();        // undoes the change that was cut short, if there is one; a turn
  Task<> cleanup();       // the last turn, also after close()

  bool turn_is_running() const { return turn_is_running_; }
  Task<> end_of_turn();             // of the one that runs now; at once where none does
  void close() { closed_ = true; }  // whoever gets a turn from now on fails

 private:
  class Turn;
  using Work = std::function<Task<Outcome>(RequestContext&)>;

  Task<Reply> read(ApiResource& resource, const ResourceOperation& operation);
  Task<Outcome> run(ApiResource& resource, const Work& work);
  Task<Outcome> transact(ApiResource& resource, const Work& work);
  Task<Result<>> commit(RequestContext& context);
  Task<> finish(RequestContext& context);
  Task<> replay_leftovers();
  Task<std::vector<CallServiceError>> roll_back(std::span<const TransactionRow> steps);
  Task<Result<>> undo(const TransactionRow& step);
  Task<bool> clear(std::int64_t first, std::int64_t last);

  Resources resources_;
  DbManager& db_;
  CheckpointStore& checkpoints_;
  LeaderClient& leader_;
  audio_common::Clock& clock_;
  Outlets outlets_;

  audio_common::Mutex turns_;
  audio_common::Wakeup turn_ended_;
  std::uint64_t turns_ended_ = 0;
  bool turn_is_running_ = false;
  bool closed_ = false;
};

}  // namespace zoa_edge_api
