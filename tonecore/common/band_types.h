// The kinds of bands as JSON names them, in the stored settings and on the bus alike. Constant.
#pragma once

#include "da_types.h"

namespace tonecore {

inline constexpr const char* band_type_names[DA_EQ_TYPE_COUNT]{"peaking",   "low_shelf", "high_shelf", "low_pass",
                                                               "high_pass", "band_pass", "notch",      "all_pass"};

inline bool uses_gain(const da_eq_band& band) { return band.type <= DA_EQ_HIGH_SHELF; }
inline bool needs_q(const da_eq_band& band) { return band.type == DA_EQ_PEAKING; }

}  // namespace tonecore
