// The pieces of a request target. Handlers get paths as they were sent; who needs them decoded takes
// audio_common::percent_decode.
#pragma once

#include <string>
#include <string_view>

namespace http {

// Every byte that is no ASCII letter or digit becomes "%" and two upper-case digits.
std::string percent_encode(std::string_view text);

}  // namespace http
