// The pieces that log lines of the libraries and of the daemon are made of.
#pragma once

#include <string>
#include <syslog.h>

#include "base/owned.h"
#include "da_port.h"

namespace tonecore {

// How a message about a port ends: a blank and the port's text. Empty without a port.
inline std::string on(const da_port* port) {
  const base::Allocated<char> text(da_strport(port));
  return text ? ' ' + std::string(text.get()) : "";
}

// For a name that a value may lack.
inline const char* printable(const char* name) { return name ? name : "unknown"; }

// A backend may answer with any number.
inline const char* error_text(da_error code) { return printable(da_strerror(code)); }

inline const char* yes_no(bool flag) { return flag ? "yes" : "no"; }
inline const char* enabled_disabled(bool flag) { return flag ? "enabled" : "disabled"; }

}  // namespace tonecore
