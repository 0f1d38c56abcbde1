/* The values that a backend accepts, both ends included: one record in two forms. A plain value.
 * Asked with NULL or in the other form, a getter logs that and gives 0. */
#pragma once

#include "da_types.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct da_range {
  union {
    struct {
      int32_t min, max, step;
    } integers;
    struct {
      double min, max, step;
    } reals;
  } limits; /* the step may be DA_UNSET */
  int32_t kind;
} da_int_range, da_double_range;
enum { DA_RANGE_INT = 1, DA_RANGE_DOUBLE };

da_int_range da_range_int(int min, int max);
da_int_range da_range_int_with_step(int min, int step, int max);
int da_range_int_get_min(const da_int_range* range);
int da_range_int_get_max(const da_int_range* range);
int da_range_int_get_step(const da_int_range* range);
/* The step doesn't count. */
bool da_range_int_is_included(const da_int_range* range, int value);

da_double_range da_range_double(double min, double max);
da_double_range da_range_double_with_step(double min, double step, double max);
double da_range_double_get_min(const da_double_range* range);
double da_range_double_get_max(const da_double_range* range);
double da_range_double_get_step(const da_double_range* range);
bool da_range_double_is_included(const da_double_range* range, double value);

#ifdef __cplusplus
}
#endif
