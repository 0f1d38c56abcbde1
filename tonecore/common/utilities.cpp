#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdlib>

#include "da_vtable.h"

// Backends that were built apart rely on these.
static_assert(sizeof(da_port) == 24 && sizeof(da_int_range) == 32 && sizeof(da_eq_band) == 24);
static_assert(sizeof(da_vtable) == 744 && offsetof(da_vtable, set_enhancement) == 136);
static_assert(offsetof(da_vtable, print_debug) == 480 && offsetof(da_vtable, notify) == 704);

void da_init_vtable(da_vtable* table) { *table = {.magic = "868", .api_version = DA_API_VERSION}; }

void da_eq_parametric_filter_bank_free(da_eq_parametric_filter_bank* bank) {
  if (bank) std::free(bank->bands);
  std::free(bank);
}

bool common_util_double_is_equal(double a, double b, double tolerance) { return std::abs(a - b) < tolerance; }
int common_util_min(int a, int b) { return std::min(a, b); }
int common_util_max(int a, int b) { return std::max(a, b); }

int common_util_min_max_threshold(int a, int b, int threshold, bool use_max) {
  if (a < threshold) return b;
  if (b < threshold) return a;
  return use_max ? std::max(a, b) : std::min(a, b);
}

double common_util_clamp(bool* clamped, double min, double value, double max) {
  if (clamped) *clamped = value < min || value > max;
  return value < min ? min : value > max ? max : value;
}
