#include <cstring>
#include <mutex>
#include <optional>
#include <syslog.h>

#include "analytics/spa/classify/detector_state.h"
#include "sd_bus_support/handles.h"
#include "sd_bus_support/system_bus.h"

namespace analytics::spa::classify {

namespace {

using ChipName = std::array<char, 64>;

std::optional<ChipName> ask_bus() {
  sd_bus_support::Bus bus;
  if (const int result = sd_bus_support::open_system_bus(base::out(bus)); result < 0) {
    syslog(LOG_ERR, "Failed to connect to system bus: %s", std::strerror(-result));
    return {};
  }
  sd_bus_support::ErrorOut error;
  sd_bus_support::Message reply;
  if (sd_bus_get_property(bus.get(), "com.dizo.BasicDeviceInfo1", "/com/dizo/BasicDeviceInfo1",
                          "com.dizo.Configuration.Legacy", "Soc", error, base::out(reply), "s") < 0) {
    syslog(LOG_ERR, "Failed to get objects from %s: %s", error.name(), error.message());
    return {};
  }
  const char* text = "";
  if (const int result = sd_bus_message_read(reply.get(), "s", &text); result < 0) {
    syslog(LOG_ERR, "Failed to read message: %s", std::strerror(-result));
    return {};
  }
  ChipName name{};
  if (std::strlen(text) >= name.size()) syslog(LOG_ERR, "Platform name is too long, will truncate.");
  std::string_view(text).copy(name.data(), name.size() - 1);
  return name;
}

}  // namespace

void get_chip_name(const char** name) {
  static std::mutex mutex;
  static std::optional<ChipName> cache;
  const std::lock_guard lock(mutex);
  if (!cache) cache = ask_bus();
  if (cache) *name = cache->data();
}

}  // namespace analytics::spa::classify
