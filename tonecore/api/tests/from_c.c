/* The public headers in C, and the five APIs that only a program can reach. */
#include <da_eq.h>
#include <da_init.h>
#include <da_settings.h>
#include <plainkit.h>
#include <tonecore.h>

da_error set_all_without_an_interface(const da_port* output) {
  da_eq_band band = {DA_EQ_HIGH_PASS, 100, 0, DA_UNSET};
  da_eq_band* bands = &band;
  const bool right_only[] = {false, true};
  const crossover_channel channels[] = {{.gain = -3, .invert = true}, {.bands = bands, .count = 1, .delay = 260}};
  da_eq_parametric_filter_bank bank = {bands, 1};
  pk_list* eqs = pk_list_new();
  pk_list_add_key(eqs, "none", &bank);

  da_error error = da_set_enhancement_eq_1(output, eqs);
  pk_list_free(eqs);
  if (!error) error = da_set_protection_eq_1(output, &bands, 1, NULL);
  if (!error) error = da_set_xo_1(output, channels, 2);
  if (!error) error = da_set_connection_mode_1(output, DA_CONNECTION_MODE_COMBINED);
  if (!error) error = da_set_speaker_ref_1(output, right_only, 2);
  return error;
}
