#include "analytics/spa/classify/ring_buffer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <syslog.h>

namespace {

// As bytes: a host's buffer need not be aligned.
void copy_in(void* to, const void* from, std::size_t count) {
  const std::size_t bytes = count * sizeof(float);
  __builtin_prefetch(static_cast<const char*>(from) + bytes / 2, 0);
  __builtin_prefetch(static_cast<char*>(to) + bytes / 2, 1);
  std::memcpy(to, from, bytes);
}

}  // namespace

int ring_buffer_create(ring_buffer* ring, std::size_t size) {
  if (!ring) return -1;
  *ring = {size, 0, nullptr};
  void* storage = nullptr;
  if (size > SIZE_MAX / sizeof(float) || posix_memalign(&storage, 128, size * sizeof(float)) != 0) {
    syslog(LOG_ERR, "delaybuffer alloc failed");
    return -1;
  }
  ring->storage = static_cast<float*>(storage);
  std::fill_n(ring->storage, size, 0.0f);
  return 0;
}

void ring_buffer_write(ring_buffer* ring, const float* samples, std::size_t count) {
  const std::size_t kept = std::min(count, ring->size);
  if (kept == 0) return;
  samples += count - kept;
  const std::size_t before_wrap = std::min(ring->size - ring->position, kept);
  copy_in(ring->storage + ring->position, samples, before_wrap);
  copy_in(ring->storage, samples + before_wrap, kept - before_wrap);
  ring->position = (ring->position + kept) % ring->size;
}

void ring_buffer_read_newest(float* destination, const ring_buffer* ring, std::size_t count) {
  const std::size_t start = ring->position + (ring->position < count ? ring->size : 0) - count;
  const std::size_t before_wrap = std::min(ring->size - start, count);
  std::copy_n(ring->storage, count - before_wrap, std::copy_n(ring->storage + start, before_wrap, destination));
}
