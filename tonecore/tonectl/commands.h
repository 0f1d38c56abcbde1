// Set, Add and Remove. A request with a key too many, a key too few or a value of another type is invalid.
#pragma once

#include "tonecore/tonectl/interfaces.h"

namespace tonecore::tonectl {

da_error set_switch(decltype(da_set_nc_1) set, const Context& context, json_t* request);
da_error set_gain(decltype(da_set_amp_gain_1) set, const Context& context, json_t* request);
da_error set_equalizer(decltype(da_set_eq_1) set, const Context& context, json_t* request);

Command set_aec, set_mixer, set_frequency_range, set_dynamic_eq;
Command set_sound_profile, add_sound_profile, remove_sound_profile;
// They store nothing, so an empty request switches them off.
Command set_tone_generator, set_bypass;

da_error print_debug(const Context& context);
// On the base object, of every device.
da_error reset_everything(const Context& context);

}  // namespace tonecore::tonectl
