#include "sd_bus_support/long_names.h"

#include <cstring>

namespace sd_bus_support {

namespace {

constexpr std::size_t longest_name = 255;  // bytes; D-Bus's own limit

int on_message(sd_bus_message* message, void*, sd_bus_error* error) noexcept {
  if (sd_bus_message_is_method_call(message, "org.freedesktop.DBus.Properties", nullptr) <= 0) return 0;
  const char* name;
  while (sd_bus_message_read(message, "s", &name) > 0)
    if (std::strlen(name) > longest_name)
      return sd_bus_error_set_const(error, SD_BUS_ERROR_INVALID_ARGS, "A name is too long.");
  return 0;
}

}  // namespace

int refuse_long_names(sd_bus* bus) { return sd_bus_add_filter(bus, nullptr, on_message, nullptr); }

}  // namespace sd_bus_support
