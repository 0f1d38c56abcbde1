#include "analytics/spa/spl/spl_processor.h"

#include <stdexcept>
#include <syslog.h>
#include <utility>

#include "analytics/spa/spl/processor.h"

SPLCorrFilter* spl_processor_create_corr_filter(const float a1[5], const float a2[5], const float b0[5],
                                                const float b1[5], const float* fir_taps, size_t tap_count) {
  using Five = SPLCorrFilter::Coefficients;
  return new SPLCorrFilter(Five(a1, 5), Five(a2, 5), Five(b0, 5), Five(b1, 5), {fir_taps, tap_count});
}

void spl_processor_destroy_corr_filter(SPLCorrFilter** filter) {
  if (filter) delete std::exchange(*filter, nullptr);
}

SPLProcessor* spl_processor_create(const char* freq_weighting, const char* time_weighting, unsigned block_size,
                                   const SPLCorrFilter* filter, float integration_time, float threshold_upper,
                                   float threshold_lower) try {
  return new SPLProcessor(freq_weighting, time_weighting, integration_time, threshold_upper, threshold_lower,
                          block_size, *filter);
} catch (const std::invalid_argument& refusal) {
  syslog(LOG_WARNING, "%s", refusal.what());
  return nullptr;
}

void spl_processor_destroy(SPLProcessor** processor) {
  if (processor) delete std::exchange(*processor, nullptr);
}

bool spl_processor_set_freq_weighting(SPLProcessor* processor, const char* weighting) {
  return processor->set_freq_weighting(weighting);
}
bool spl_processor_set_time_weighting(SPLProcessor* processor, const char* weighting) {
  return processor->set_time_weighting(weighting);
}
bool spl_processor_set_threshold_upper(SPLProcessor* processor, float threshold) {
  return processor->set_threshold_upper(threshold);
}
bool spl_processor_set_threshold_lower(SPLProcessor* processor, float threshold) {
  return processor->set_threshold_lower(threshold);
}

void spl_processor_calculate_metrics(SPLProcessor* processor, const float* samples, size_t count) {
  processor->calculate_metrics({samples, count});
}

float spl_processor_get_spl(const SPLProcessor* processor) { return processor->get_spl(); }
float spl_processor_get_leq(const SPLProcessor* processor) { return processor->get_leq(); }
float spl_processor_get_sel(const SPLProcessor* processor) { return processor->get_sel(); }
float spl_processor_get_l10(const SPLProcessor* processor) { return processor->get_l10(); }
float spl_processor_get_l50(const SPLProcessor* processor) { return processor->get_l50(); }
float spl_processor_get_l90(const SPLProcessor* processor) { return processor->get_l90(); }
bool spl_processor_is_above_threshold_upper(const SPLProcessor* processor) {
  return processor->is_above_threshold_upper();
}
bool spl_processor_is_below_threshold_lower(const SPLProcessor* processor) {
  return processor->is_below_threshold_lower();
}
