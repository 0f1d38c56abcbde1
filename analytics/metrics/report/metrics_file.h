// Reading one metrics file. What is wrong with it is printed on the way.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "analytics/metrics/prbmtrcs.h"

namespace analytics::metrics::report {

struct Bucket {
  std::string name;
  minmaxmean_fp_bucket summary;
};

struct MetricsFile {
  uint64_t utc_write = 0, elapsed_sec = 0;
  std::vector<Bucket> buckets;  // those that are complete and pass both checks

  uint64_t start() const { return utc_write - elapsed_sec; }
};

// Nothing when the file can't be used, or its interval doesn't overlap the window.
std::optional<MetricsFile> read_metrics_file(const std::string& path, uint64_t from, uint64_t to);

}  // namespace analytics::metrics::report
