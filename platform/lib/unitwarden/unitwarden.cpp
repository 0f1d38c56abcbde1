#include "unitwarden.h"

#include "glib_support/bus.h"

namespace {

using namespace glib_support;

gboolean order(const char* method, const char* unit, GError** error) {
  const auto bus = system_bus();
  const Method warden{"com.dizo.UnitWarden", "/com/dizo/UnitWarden", "com.dizo.UnitWarden", method};
  const Result<> taken = bus ? call<>(bus->get(), warden, unit) : std::unexpected(bus.error());
  if (!taken) g_set_error_literal(error, taken.error().domain, taken.error().code, taken.error().message.c_str());
  return taken.has_value();
}

}  // namespace

gboolean unitwarden_start_service(const char* unit, GError** error) { return order("StartService", unit, error); }
gboolean unitwarden_stop_service(const char* unit, GError** error) { return order("StopService", unit, error); }
