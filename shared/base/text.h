// Small text functions that several subjects need. Free of state.
#pragma once

#include <string>
#include <string_view>

namespace base {

// For log lines and error reports: in double quotes, with quotes, backslashes and control characters escaped.
std::string quoted(std::string_view text);

// The first UTF-8 character; all that is left where it is cut.
std::string_view first_character(std::string_view text);

// Without white space at both ends.
std::string_view trimmed(std::string_view text);

}  // namespace base
