// Get.
#pragma once

#include "tonecore/tonectl/interfaces.h"

namespace tonecore::tonectl {

Answer get_switch(decltype(da_get_nc_1) get, const Context& context);
Answer get_gain(decltype(da_get_amp_gain_1) get, const Context& context);
Answer get_equalizer(decltype(da_get_eq_1) get, const Context& context);

Answer get_aec(const Context& context);
Answer get_mixer(const Context& context);
Answer get_frequency_range(const Context& context);
Answer get_dynamic_eq(const Context& context);
Answer get_sound_profile(const Context& context);
Query get_levels;

}  // namespace tonecore::tonectl
