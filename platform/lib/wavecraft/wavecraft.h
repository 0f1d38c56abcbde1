/* libwavecraft: building blocks of signal processing. An object belongs to one thread at a time. Nothing calls the
 * system, and only the functions that say so allocate. */
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

double wc_util_db_to_linear(double db);

enum {
  WC_BIQUAD_NONE,
  WC_BIQUAD_PEAKING,
  WC_BIQUAD_LOW_SHELF,
  WC_BIQUAD_HIGH_SHELF,
  WC_BIQUAD_LOW_PASS,
  WC_BIQUAD_BAND_PASS,
  WC_BIQUAD_HIGH_PASS,
  WC_BIQUAD_ALL_PASS,
  WC_BIQUAD_NOTCH,
};

typedef struct wc_biquad_params {
  double sample_rate; /* Hz */
  uint32_t type;
  double frequency; /* Hz, below half the rate */
  double gain;      /* dB */
  double q;
} wc_biquad_params;

/* b0, b1, b2, a1, a2, divided by a0. WC_BIQUAD_NONE passes everything. After false nothing was written. */
bool wc_biquad_calc_coeffs(const wc_biquad_params* params, double coefficients[5]);

/* The output is the input `length` samples later, and `fill` until then. In place is allowed. */
typedef struct wc_delay wc_delay;
wc_delay* wc_delay_new(size_t length, float fill);
/* Another length starts the line afresh. Allocates only for a length above any that it has had. */
bool wc_delay_update(wc_delay* delay, size_t length, float fill);
bool wc_delay_process(wc_delay* delay, const float* input, float* output, size_t count);
void wc_delay_free(wc_delay* delay);

typedef struct wc_envelope_params {
  double sample_rate; /* Hz */
  double unused;
  double hold;    /* ms */
  double release; /* ms in which the distance to the input falls to 1/e */
  float initial;
  bool minima; /* upside down: follows a fall at once */
  bool unused_flag;
} wc_envelope_params;

/* Follows a rise at once, holds it, and then releases it. In place is allowed. */
typedef struct wc_envelope wc_envelope;
wc_envelope* wc_envelope_new(const wc_envelope_params* params);
bool wc_envelope_update(wc_envelope* envelope, const wc_envelope_params* params, bool reset);
bool wc_envelope_process(wc_envelope* envelope, const float* input, float* output, size_t count);
void wc_envelope_free(wc_envelope* envelope);

#ifdef __cplusplus
}
#endif
