// The audio daemon's description of a track, "audio/mpeg, rate=(int)48000, ...", as the recorder's stream settings.
// Free of state.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "recorder/readers/kfp_reader/error.h"

namespace recorder::kfp {

// Texts, but for the bytes of "extradata".
using Settings = std::map<std::string, std::string>;

Result<Settings> settings_of(std::string_view caps, std::string_view stream_options);

}  // namespace recorder::kfp
