// Numbers as printf's "%.*f" writes them in the "C" locale, whichever locale the host has chosen.
#pragma once

#include <charconv>
#include <string>

namespace analytics {

inline std::string decimal(double value, int places = 6) {
  char text[330];  // the largest double has 309 digits
  return {text, std::to_chars(text, text + sizeof text, value, std::chars_format::fixed, places).ptr};
}

}  // namespace analytics
