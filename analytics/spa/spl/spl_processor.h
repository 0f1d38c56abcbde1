/* The sound level meter of libspa-hear-spl, for 48 kHz. A processor or filter is used by one thread at a time.
 * Texts must not be null. Levels are in dB relative to a mean square of 1 after the correction filter. */
#ifndef SPL_PROCESSOR_H
#define SPL_PROCESSOR_H

#include <stdbool.h>
#include <stddef.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct SPLProcessor SPLProcessor;
typedef struct SPLCorrFilter SPLCorrFilter;

SPLCorrFilter* spl_processor_create_corr_filter(const float a1[5], const float a2[5], const float b0[5],
                                                const float b1[5], const float* fir_taps, size_t tap_count);
void spl_processor_destroy_corr_filter(SPLCorrFilter** filter);

/* Copies the filter. Null, and a line in the system's log, when a weighting or a threshold is refused. */
SPLProcessor* spl_processor_create(const char* freq_weighting, const char* time_weighting, unsigned block_size,
                                   const SPLCorrFilter* filter, float integration_time, float threshold_upper,
                                   float threshold_lower);
void spl_processor_destroy(SPLProcessor** processor);

bool spl_processor_set_freq_weighting(SPLProcessor* processor, const char* weighting); /* "A", "C", "Z" */
bool spl_processor_set_time_weighting(SPLProcessor* processor, const char* weighting); /* "slow", "fast", "peak" */
bool spl_processor_set_threshold_upper(SPLProcessor* processor, float threshold);      /* 0 to 160 */
bool spl_processor_set_threshold_lower(SPLProcessor* processor, float threshold);

/* The count must be the block size; any other ends the caller. */
void spl_processor_calculate_metrics(SPLProcessor* processor, const float* samples, size_t count);

float spl_processor_get_spl(const SPLProcessor* processor);
float spl_processor_get_leq(const SPLProcessor* processor);
float spl_processor_get_sel(const SPLProcessor* processor);
float spl_processor_get_l10(const SPLProcessor* processor);
float spl_processor_get_l50(const SPLProcessor* processor);
float spl_processor_get_l90(const SPLProcessor* processor);
bool spl_processor_is_above_threshold_upper(const SPLProcessor* processor);
bool spl_processor_is_below_threshold_lower(const SPLProcessor* processor);

#ifdef __cplusplus
}
#endif

#endif
