#include "zoa-edge-api/zoa_center_scheduling/schedule_handle.h"

#include "audio_common/time_limit.h"
#include "base/at_end.h"

namespace zoa_edge_api::zoa_center_scheduling {

Task<std::optional<Result<>>> ScheduleHandle::run(Task<Result<>> creation) {
  if (is_aborted_) co_return std::nullopt;
  is_running_ = true;
  const base::AtEnd ending([this] {
    is_running_ = false;
    changed_.notify_all();
  });
  co_return co_await audio_common::before(cancellation(), std::move(creation));
}

Task<> ScheduleHandle::cancellation() {
  while (!is_aborted_ || !can_be_cancelled_) co_await changed_.wait();
}

bool ScheduleHandle::go_on_regardless() {
  if (is_aborted_) return false;
  can_be_cancelled_ = false;
  return true;
}

void ScheduleHandle::abort() {
  is_aborted_ = true;
  changed_.notify_all();
}

Task<> ScheduleHandle::creation_ended() {
  while (is_running_) co_await changed_.wait();
}

}  // namespace zoa_edge_api::zoa_center_scheduling
