// Watches the bytes that this recording holds, in the packet buffer and in segments that have not been accepted yet,
// against the maximum that the manager gives it. It tells the manager when room gets short or ample, and stops the
// recording when the maximum stays exceeded. Owned by the program; any thread may call.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>

#include "glib_support/error.h"

namespace recorder {

struct BufferFigures {
  std::int64_t size = 0, target_duration_us = 0, duration_us = 0;  // the duration is that of the longest stream
  bool pre_buffering = false;
};

struct MemoryStatus {
  std::int64_t maximum = 0, media_size = 0;
  BufferFigures buffer;
};

}  // namespace recorder

struct rec_mem_ctrl {
 public:
  using Time = std::chrono::steady_clock::time_point;
  using Send = std::function<glib_support::Result<>(const recorder::MemoryStatus&)>;

  // `send` is empty without a manager. It and `stop` are called with the lock held.
  rec_mem_ctrl(Send send, std::int64_t maximum, std::function<void()> stop,
               std::function<Time()> clock = std::chrono::steady_clock::now);

  void set_max(std::int64_t maximum, std::int64_t warning_limit);
  std::int64_t maximum() const;
  bool is_over_max() const;

  // They fail when a status is due and can't be sent. With `force` one is due.
  glib_support::Result<> update_media_size(std::int64_t bytes, bool force);
  glib_support::Result<> update_buffer_values(const recorder::BufferFigures& figures);

 private:
  glib_support::Result<> evaluate(bool force);
  bool status_is_due();
  std::int64_t total() const { return status_.buffer.size + status_.media_size; }

  const Send send_;
  const std::function<void()> stop_;
  const std::function<Time()> clock_;

  mutable std::mutex lock_;
  recorder::MemoryStatus status_;
  std::int64_t warning_limit_;
  std::optional<Time> over_max_since_;
  bool near_limit_sent_ = false, room_sent_ = false;  // since the limits were set
};

namespace recorder {
using MemoryControl = rec_mem_ctrl;
}
