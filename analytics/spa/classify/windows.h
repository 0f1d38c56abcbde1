// Overlapping windows of a stream, on their way from the audio thread to the detection thread. Of three buffers each
// thread owns one, and the third is parked between them; neither ever waits, and a window that is not taken in time is
// replaced by the next.
#pragma once

#include <atomic>
#include <span>
#include <vector>

#include "analytics/spa/classify/ring_buffer.h"
#include "base/owned.h"

namespace analytics::spa::classify {

class Windows {
 public:
  // Null, after a log line, without memory.
  static std::unique_ptr<Windows> create(std::size_t length);

  // The audio thread.
  void append(const float* samples, std::size_t count);
  bool hand_over();  // when half a window has come since the last one

  // The detection thread: the newest window, which is its own until the next call; empty when it has had that one.
  // Damage in it is silence.
  std::span<float> take();

 private:
  static constexpr std::uint32_t fresh = 4;  // beside the parked buffer's index

  std::span<float> buffer(std::uint32_t index) { return std::span(buffers_).subspan(index * length_, length_); }

  std::size_t length_ = 0, pending_samples_ = 0;
  ring_buffer ring_{};
  base::Allocated<float> ring_storage_;
  std::vector<float> buffers_;
  std::uint32_t producer_index_ = 0;
  std::atomic<std::uint32_t> exchange_ = 1;
  std::uint32_t consumer_index_ = 2;
};

}  // namespace analytics::spa::classify
