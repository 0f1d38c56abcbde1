// The summaries by name: the hash table `buckets`, with names and overflow slots in the arena `string_storage`. There
// is one; it is made and destroyed by the loading thread, and used in between by the I/O thread alone.
#pragma once

#include "analytics/metrics/state.h"

namespace analytics::metrics {

class BucketTable {
 public:
  BucketTable();
  BucketTable(const BucketTable&) = delete;
  ~BucketTable();

  // A new name is dropped when the arena can't grow.
  void add(const metric_point& point);
  // The names stay.
  void reset_statistics();

  // Slots in the order of the files: head by head, each followed by its chain. Valid until the next `add`.
  class Cursor {
   public:
    bucket_slot* next();  // null at the end

   private:
    size_t next_head_ = 0;
    uint32_t chain_ = 0;
  };
  static const char* name_of(const bucket_slot& slot) { return string_storage + slot.name - 1; }
};

}  // namespace analytics::metrics
