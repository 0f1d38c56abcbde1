// Every line of the recorder begins with its prefix and ": ". The main thread sets the prefix before the others start.
#pragma once

#include "glib_support/log.h"

namespace recorder {

using glib_support::log_error;
using glib_support::log_info;
using glib_support::log_warning;

}  // namespace recorder
