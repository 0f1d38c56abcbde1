// What the thread "metrics_io" does: it folds the queued points into the table, writes a file per period and lets old
// files expire. The thread is started and joined under the loader's lock, so nothing here may need that lock: no
// exception, no thread-local object, no cancellation.
#pragma once

#include <atomic>

#include "analytics/metrics/bucket_table.h"

namespace analytics::metrics {

struct Periods {  // seconds; below 1 means never
  intmax_t expiration = 604800;
  intmax_t write = 1800;
};

class IoLoop {
 public:
  IoLoop(BucketTable& table, Periods periods) : table_(table), periods_(periods) {}

  // Returns after `stop` or an error.
  void run();
  // Any thread.
  void stop();

 private:
  void fold();
  void write_file(intmax_t now);
  void expire_files(intmax_t now);

  BucketTable& table_;
  const Periods periods_;
  std::atomic<bool> stopping_ = false;
  intmax_t last_write_ = 0;  // like all times here: whole seconds since `load_time`
};

}  // namespace analytics::metrics
