// What writer and reader of the files must compute alike.
#include <cmath>

#include "analytics/common/mix_hash.h"
#include "analytics/common/status_word.h"
#include "analytics/metrics/prbmtrcs.h"

namespace {

// LFSR113
constexpr auto name_table = analytics::make_mix_table<uint32_t, 4>({{
    {0xb8f09159, 6, 13, 1, 18},
    {0x69c2a8e9, 2, 27, 3, 2},
    {0x40b732c7, 13, 21, 4, 7},
    {0xae597b8b, 3, 12, 7, 13},
}});

}  // namespace

uint32_t quickmixhash32def(const void* data, size_t length, uint32_t seed) {
  return analytics::mix_hash(name_table, {static_cast<const std::byte*>(data), length}, seed);
}

uint32_t atomic_bitset_spin(uint32_t* word, uint32_t set, uint32_t clear) {
  return analytics::atomic_bitset_spin(*word, set, clear);
}

void minmaxmean_fp_bucket_update(minmaxmean_fp_bucket* bucket, unsigned n, double mean, double min, double max) {
  if (bucket->count == 0) {
    *bucket = {n, min, max, mean};
    return;
  }
  if (n == 0) return;
  bucket->mean += n * (mean - bucket->mean) / (static_cast<double>(bucket->count) + n);
  bucket->count += n;
  bucket->min = std::fmin(bucket->min, min);
  bucket->max = std::fmax(bucket->max, max);
}

float minmaxmean_fp_bucket_representation_norm(const minmaxmean_fp_bucket* bucket) {
  const float mean = static_cast<float>(bucket->mean);
  const float above = static_cast<float>(bucket->max) - mean;
  const float below = mean - static_cast<float>(bucket->min);
  return std::sqrt(above * above + below * below);
}

uint32_t minmaxmean_fp_bucket_discrete_checksum(const minmaxmean_fp_bucket* bucket) {
  const uint32_t mixed = bucket->count ^ 0x2134f202;
  return mixed ^ static_cast<uint32_t>(uint64_t{mixed} * 884422 >> 16);
}
