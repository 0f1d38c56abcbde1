#include "recorder/takebox_av/buffer/memory_control.h"

#include <utility>

#include "recorder/takebox_av/common/log.h"

using namespace recorder;
using glib_support::Result;

namespace {

constexpr std::chrono::seconds longest_excess{3};
constexpr std::int64_t near_limit = 250'000, ample_room = 500'000, smallest_share = 1'500'000;

}  // namespace

MemoryControl::rec_mem_ctrl(Send send, std::int64_t maximum, std::function<void()> stop, std::function<Time()> clock)
    : send_(std::move(send)),
      stop_(std::move(stop)),
      clock_(std::move(clock)),
      status_{.maximum = maximum},
      warning_limit_(maximum) {}

void MemoryControl::set_max(std::int64_t maximum, std::int64_t warning_limit) {
  std::lock_guard guard(lock_);
  status_.maximum = maximum;
  warning_limit_ = warning_limit;
  near_limit_sent_ = room_sent_ = false;
  if (total() <= maximum) over_max_since_.reset();
}

std::int64_t MemoryControl::maximum() const {
  std::lock_guard guard(lock_);
  return status_.maximum;
}

bool MemoryControl::is_over_max() const {
  std::lock_guard guard(lock_);
  return total() > status_.maximum;
}

Result<> MemoryControl::update_media_size(std::int64_t bytes, bool force) {
  std::lock_guard guard(lock_);
  status_.media_size = bytes;
  return evaluate(force);
}

Result<> MemoryControl::update_buffer_values(const BufferFigures& figures) {
  std::lock_guard guard(lock_);
  status_.buffer = figures;
  return evaluate(false);
}

Result<> MemoryControl::evaluate(bool force) {
  if (total() <= status_.maximum) {
    over_max_since_.reset();
  } else if (!over_max_since_) {
    over_max_since_ = clock_();
  } else if (clock_() - *over_max_since_ > longest_excess) {
    log_warning("Buffer {} plus media files {} exceeds max {} - stop recording", status_.buffer.size,
                status_.media_size, status_.maximum);
    if (stop_) stop_();
  }
  if (send_ && (force || status_is_due())) return send_(status_);
  return {};
}

bool MemoryControl::status_is_due() {
  if (total() + near_limit > warning_limit_) return !std::exchange(near_limit_sent_, true);
  if (total() + ample_room >= status_.maximum || status_.maximum <= smallest_share) return false;
  return !std::exchange(room_sent_, true);
}
