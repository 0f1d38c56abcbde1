// Capabilities.
#pragma once

#include "tonecore/tonectl/interfaces.h"

namespace tonecore::tonectl {

jansson_support::Json gain_capabilities(da_double_range da_capabilities::*range, const Context& context);
jansson_support::Json equalizer_capabilities(da_eq_capabilities da_capabilities::*equalizer, const Context& context);

jansson_support::Json level_capabilities(const Context& context);
jansson_support::Json tone_generator_capabilities(const Context& context);
jansson_support::Json aec_capabilities(const Context& context);
jansson_support::Json mixer_capabilities(const Context& context);
jansson_support::Json frequency_range_capabilities(const Context& context);
jansson_support::Json bypass_capabilities(const Context& context);
// With the profiles that there are now.
Answer sound_profile_capabilities(const Context& context);
// What lies below the port, and its interfaces.
jansson_support::Json port_capabilities(const Context& context);

}  // namespace tonecore::tonectl
