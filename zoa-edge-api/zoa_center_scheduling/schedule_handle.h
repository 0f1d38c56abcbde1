// Where the requests that concern one stored schedule meet: its creation, which a deletion aborts, and its deletions,
// which take turns. Made with the entry and shared with those requests; an id that is created anew has another one.
// Loop thread.
#pragma once

#include <optional>

#include "audio_common/task.h"
#include "zoa-edge-api/zoa_center_scheduling/error.h"

namespace zoa_edge_api::zoa_center_scheduling {

using audio_common::Task;

class ScheduleHandle {
 public:
  explicit ScheduleHandle(const audio_common::asio::any_io_executor& executor)
      : deletions_(executor), changed_(executor) {}

  // --- the creation
  // Its result; empty when an abort has cancelled it.
  Task<std::optional<Result<>>> run(Task<Result<>> creation);
  // From here on an abort lets it end by itself. False when the abort has come already.
  bool go_on_regardless();
  bool is_aborted() const { return is_aborted_; }

  // --- deletions
  void abort();
  Task<> creation_ended();
  Task<audio_common::Mutex::Guard> turn() { return deletions_.lock(); }

 private:
  Task<> cancellation();

  audio_common::Mutex deletions_;
  audio_common::Wakeup changed_;
  bool is_running_ = false;
  bool is_aborted_ = false;
  bool can_be_cancelled_ = true;
};

}  // namespace zoa_edge_api::zoa_center_scheduling
