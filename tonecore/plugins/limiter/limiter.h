/* A peak limiter that looks ahead: the signal is delayed, and the gain has come down smoothly when a peak arrives.
 * It knows no host, and belongs to one thread at a time. */
#pragma once

#include <stdbool.h>
#include <stddef.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct limiter_settings {
  double sample_rate; /* Hz */
  size_t max_block_length;
  double threshold;                  /* dB */
  double lookahead, attack, release; /* ms */
} limiter_settings;

typedef struct limiter limiter;

limiter* limiter_new(const limiter_settings* settings);
/* Settings that are refused change nothing. Allocates only for a block or a look-ahead above any that it has had. */
bool limiter_update(limiter* self, const limiter_settings* settings, bool reset);
/* Without a side chain the input's own level counts. `gain` is optional. Outputs may be the inputs' buffers. */
bool limiter_process(limiter* self, const float* input, const float* side_chain, float* output, float* gain,
                     size_t count);
void limiter_free(limiter* self);

#ifdef __cplusplus
}
#endif
