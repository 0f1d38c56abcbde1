#include "tonecore/tonectl/echo_cancelling.h"

#include <cstring>
#include <fmt/format.h>
#include <syslog.h>
#include <tonecore.h>

#include "tonecore/tonectl/notify.h"

namespace tonecore::tonectl {
namespace {

constexpr const char* service = "com.dizo.LevelHub";
constexpr const char* interface = "com.dizo.Configuration.Legacy";
constexpr const char* property = "EchoCancellingEnabled";

}  // namespace

EchoCancelling::EchoCancelling(sd_bus* bus, const da_port& input, const da_port& port)
    : bus_(bus), path_(fmt::format("/com/dizo/LevelHub/Device/{}/Input/{}", input.device, input.input)), port_(port) {
  const sd_bus_support::Signal signal{service, path_.c_str(), "org.freedesktop.DBus.Properties", "PropertiesChanged"};
  auto match = sd_bus_support::OwnerMatch::add(bus, signal, [this](sd_bus_message* message) {
    if (!apply_changes(message)) syslog(LOG_WARNING, "Failed to read callback from levelhub, AEC might not be updated");
  });
  if (match) {
    changes_ = std::move(*match);
  } else {
    syslog(LOG_WARNING, "Failed to add signal matching for '%s':'%s':'%s':'%s' (error: '%s')", signal.sender,
           signal.path, signal.interface, signal.member, std::strerror(-match.error()));
  }
}

bool EchoCancelling::apply_current() const {
  da_capabilities capabilities{.api_version = DA_API_VERSION};
  if (da_api_handshake(&port_, &capabilities)) {
    syslog(LOG_ERR, "Failed to handshake tonecore for AEC support");
    return false;
  }
  if (!capabilities.supported[DA_API_AEC]) return true;
  sd_bus_support::Message reply;
  if (sd_bus_get_property(bus_, service, path_.c_str(), interface, property, nullptr, base::out(reply), "ay") < 0) {
    syslog(LOG_ERR, "Failed to fetch property '%s' from D-Bus", property);
    return false;
  }
  return apply_value(reply.get());
}

bool EchoCancelling::apply_changes(sd_bus_message* signal) const {
  const char* name = nullptr;
  if (sd_bus_message_read(signal, "s", &name) <= 0) return false;
  if (std::strcmp(name, interface)) return true;
  if (sd_bus_message_enter_container(signal, SD_BUS_TYPE_ARRAY, "{sv}") <= 0) return false;
  while (sd_bus_message_enter_container(signal, SD_BUS_TYPE_DICT_ENTRY, "sv") > 0) {
    if (sd_bus_message_read(signal, "s", &name) <= 0) return false;
    const bool read = std::strcmp(name, property)
                          ? sd_bus_message_skip(signal, "v") >= 0
                          : sd_bus_message_enter_container(signal, SD_BUS_TYPE_VARIANT, "ay") > 0 &&
                                apply_value(signal) && sd_bus_message_exit_container(signal) >= 0;
    if (!read || sd_bus_message_exit_container(signal) < 0) return false;
  }
  return true;
}

bool EchoCancelling::apply_value(sd_bus_message* message) const {
  const void* bytes = nullptr;
  std::size_t size = 0;
  if (sd_bus_message_read_array(message, SD_BUS_TYPE_BYTE, &bytes, &size) <= 0 || size == 0) {
    syslog(LOG_ERR, "Failed to read byte array as string");
    return false;
  }
  std::string text(static_cast<const char*>(bytes), size);
  if (text.ends_with('\0')) text.pop_back();
  if (text != "yes" && text != "no") {
    syslog(LOG_ERR, "Unexpected value '%s' in 'EchoCancellingEnabled'", text.c_str());
    return false;
  }
  apply_echo_cancelling(port_, text == "yes");
  return true;
}

}  // namespace tonecore::tonectl
