#include "recorder/takebox_av/common/device_services.h"

#include "glib_support/bus.h"
#include "recorder/takebox_av/common/log.h"

namespace recorder {

std::optional<std::string> read_serial_number() {
  const auto failed = [](const char* step) {
    log_warning("Failed to {}, could not get device serial number", step);
    return std::nullopt;
  };
  const auto bus = glib_support::system_bus();
  if (!bus) return failed("get dbus connection");
  constexpr const char* service = "com.dizo.BasicDeviceInfo1";
  const auto values = glib_support::call<std::map<std::string, std::string>>(
      bus->get(), {service, "/com/dizo/BasicDeviceInfo1", service, "Get"}, std::vector<std::string>{"SerialNumber"});
  if (!values) return failed("call basic device info");
  if (values->size() != 1) return failed("parse basic device info");
  return values->begin()->second;
}

bool stor_mngr_send_read_write_failure(const char* storage_id) {
  const auto bus = glib_support::system_bus();
  if (!bus) {
    g_warning("Send read write failure: failed to get bus - %s", bus.error().message.c_str());
    return false;
  }
  if (!g_utf8_validate(storage_id, -1, nullptr)) {
    g_warning("Send read write failure: failed to create '%s' input", "ReadWriteFailure");
    return false;
  }
  g_dbus_connection_call(bus->get(), "com.dizo.Storage", "/com/dizo/Storage", "com.dizo.Storage", "ReadWriteFailure",
                         g_variant_new("(s)", storage_id), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr,
                         nullptr);
  return g_dbus_connection_flush_sync(bus->get(), nullptr, nullptr);  // the process is about to end
}

}  // namespace recorder
