// The text of one metrics file, chunk by chunk; it holds one bucket's text at a time. The table must not change
// meanwhile. Belongs to the I/O thread.
#pragma once

#include <span>
#include <string_view>

#include "analytics/metrics/bucket_table.h"

namespace analytics::metrics {

class Serializer {
 public:
  // The file covers the elapsed seconds before utc_write.
  Serializer(long utc_write, long elapsed_sec);
  Serializer(const Serializer&) = delete;

  // The number of bytes put into the chunk: less than its size only at the end.
  size_t probemetrics_serialize_buckets(std::span<char> chunk);

 private:
  bool next_piece();
  void hold(int formatted_length);

  BucketTable::Cursor cursor_;
  bool first_bucket_ = true, done_ = false;
  char side_buffer_[1024];
  std::string_view pending_;  // what is left of the current piece
};

}  // namespace analytics::metrics
