#include "analytics/spa/classify/windows.h"

#include <syslog.h>

#include "analytics/common/floats.h"

namespace analytics::spa::classify {

std::unique_ptr<Windows> Windows::create(std::size_t length) try {
  auto windows = std::make_unique<Windows>();
  if (ring_buffer_create(&windows->ring_, 2 * length) != 0) {
    syslog(LOG_ERR, "Error creating delay buffer");
    return nullptr;
  }
  windows->ring_storage_.reset(windows->ring_.storage);
  windows->length_ = length;
  windows->buffers_.resize(3 * length);
  return windows;
} catch (const std::bad_alloc&) {
  syslog(LOG_ERR, "memory error, exiting");
  return nullptr;
}

void Windows::append(const float* samples, std::size_t count) {
  ring_buffer_write(&ring_, samples, count);
  pending_samples_ += count;
}

bool Windows::hand_over() {
  if (pending_samples_ < length_ / 2) return false;
  pending_samples_ = 0;
  ring_buffer_read_newest(buffer(producer_index_).data(), &ring_, length_);
  producer_index_ = exchange_.exchange(producer_index_ | fresh, std::memory_order_acq_rel) & ~fresh;
  return true;
}

std::span<float> Windows::take() {
  if (!(exchange_.load() & fresh)) return {};  // only this thread takes the mark away
  consumer_index_ = exchange_.exchange(consumer_index_, std::memory_order_acq_rel) & ~fresh;
  silence_damage(buffer(consumer_index_));
  return buffer(consumer_index_);
}

}  // namespace analytics::spa::classify
