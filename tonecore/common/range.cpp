#include <syslog.h>

#include "da_range.h"

namespace {

bool is_of_kind(const da_range* range, int kind, const char* function) {
  if (range && range->kind == kind) return true;
  syslog(LOG_ERR, "Invalid argument to %s", function);
  return false;
}

auto integers(const da_range* range, const char* function) {
  return is_of_kind(range, DA_RANGE_INT, function) ? range->limits.integers : decltype(range->limits.integers){};
}

auto reals(const da_range* range, const char* function) {
  return is_of_kind(range, DA_RANGE_DOUBLE, function) ? range->limits.reals : decltype(range->limits.reals){};
}

}  // namespace

da_int_range da_range_int(int min, int max) { return da_range_int_with_step(min, DA_UNSET, max); }
da_int_range da_range_int_with_step(int min, int step, int max) { return {{.integers{min, max, step}}, DA_RANGE_INT}; }
int da_range_int_get_min(const da_int_range* range) { return integers(range, __func__).min; }
int da_range_int_get_max(const da_int_range* range) { return integers(range, __func__).max; }
int da_range_int_get_step(const da_int_range* range) { return integers(range, __func__).step; }
bool da_range_int_is_included(const da_int_range* range, int value) {
  return value >= da_range_int_get_min(range) && value <= da_range_int_get_max(range);
}

da_double_range da_range_double(double min, double max) { return da_range_double_with_step(min, DA_UNSET, max); }
da_double_range da_range_double_with_step(double min, double step, double max) {
  return {{.reals{min, max, step}}, DA_RANGE_DOUBLE};
}
double da_range_double_get_min(const da_double_range* range) { return reals(range, __func__).min; }
double da_range_double_get_max(const da_double_range* range) { return reals(range, __func__).max; }
double da_range_double_get_step(const da_double_range* range) { return reals(range, __func__).step; }
bool da_range_double_is_included(const da_double_range* range, double value) {
  return value >= da_range_double_get_min(range) && value <= da_range_double_get_max(range);
}
