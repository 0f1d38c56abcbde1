#include "analytics/metrics/serializer.h"

#include <algorithm>
#include <cstdio>
#include <syslog.h>
#include <utility>

#include "analytics/common/decimal.h"
#include "analytics/common/relaxed_json.h"

namespace analytics::metrics {

namespace {

// A value as the file holds it. The norm is taken from these, as the reader takes it: one of the exact values would
// now and then differ by a rounding step, and cost the report a sound bucket.
struct Printed {
  explicit Printed(double exact) : text(decimal(exact)), value(exact) {
    std::from_chars(text.data(), text.data() + text.size(), value);
  }
  std::string text;
  double value;
};

}  // namespace

Serializer::Serializer(long utc_write, long elapsed_sec) {
  hold(std::snprintf(side_buffer_, sizeof side_buffer_,
                     "{ \"version\":\"0.1\",\n\"utc_write\":\"%ld\",\"elapsed_sec\":\"%ld\",\n\"buckets\":[\n",
                     utc_write, elapsed_sec));
}

size_t Serializer::probemetrics_serialize_buckets(std::span<char> chunk) {
  if (chunk.empty()) syslog(LOG_ERR, "metrics:NULL or 0-sized serialization buffer");
  size_t filled = 0;
  while (filled < chunk.size() && (!pending_.empty() || next_piece())) {
    const size_t copied = pending_.copy(&chunk[filled], chunk.size() - filled);
    pending_.remove_prefix(copied);
    filled += copied;
  }
  return filled;
}

bool Serializer::next_piece() {
  if (done_) return false;
  const bucket_slot* slot = cursor_.next();
  if (!slot) {
    pending_ = "]\n}\n";
    done_ = true;
    return true;
  }
  const Printed min(slot->bucket.min), max(slot->bucket.max), mean(slot->bucket.mean);
  const minmaxmean_fp_bucket bucket{slot->bucket.count, min.value, max.value, mean.value};
  hold(std::snprintf(side_buffer_, sizeof side_buffer_,
                     "%s{\"name\":\"%s\",\"type\":\"cmmmfp\",\"count\":\"%u\",\"min\":\"%s\",\"max\":\"%s\","
                     "\"mean\":\"%s\",\"rnrm\":\"%s\",\"dcksum\":\"%x\"}",
                     std::exchange(first_bucket_, false) ? "" : ",\n",
                     json_escaped(BucketTable::name_of(*slot)).c_str(), bucket.count, min.text.c_str(),
                     max.text.c_str(), mean.text.c_str(),
                     decimal(minmaxmean_fp_bucket_representation_norm(&bucket)).c_str(),
                     minmaxmean_fp_bucket_discrete_checksum(&bucket)));
  return true;
}

void Serializer::hold(int formatted_length) {
  if (std::cmp_greater_equal(formatted_length, sizeof side_buffer_))
    syslog(LOG_ERR, "metrics:intermediate string buffer too small");
  pending_ = side_buffer_;
}

}  // namespace analytics::metrics
