// The newest samples of a stream. Plain C, since it is exported; one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

struct ring_buffer {
  std::uint64_t size, position;  // in samples; the position is where the next one goes
  float* storage;                // the caller frees it
};

// It starts as zeros. 0 or -1.
int ring_buffer_create(ring_buffer* ring, std::size_t size);
// Of more than it holds, the newest stay.
void ring_buffer_write(ring_buffer* ring, const float* samples, std::size_t count);
// Oldest first; no more than it holds.
void ring_buffer_read_newest(float* destination, const ring_buffer* ring, std::size_t count);
}
