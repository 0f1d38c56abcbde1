#include "tonecore/tonectl/power_control.h"

#include <string_view>
#include <syslog.h>

#include "sd_bus_support/handles.h"
#include "tonecore/tonectl/notify.h"

namespace tonecore::tonectl {

void notify_poe_class(sd_bus* bus) {
  constexpr const char* service = "com.dizo.PowerControl.Status";
  constexpr int class_bits = 0xf;
  sd_bus_support::ErrorOut error;
  std::int32_t field = 0;
  const bool read = sd_bus_get_property_trivial(bus, service, "/com/dizo/PowerControl/Status", service, "PsePoeClass",
                                                error, SD_BUS_TYPE_INT32, &field) >= 0;
  if (!read && error.name() == std::string_view(SD_BUS_ERROR_SERVICE_UNKNOWN)) return;

  const int poe_class = field & class_bits;
  if (!da_poe_class_validate(poe_class)) {
    if (read) syslog(LOG_ERR, "Invalid PoE class from bit field %d", field);
    syslog(LOG_ERR, "Error getting PoE class");
  } else if (notify(nullptr, DA_PROPERTY_POE_CLASS, poe_class)) {
    syslog(LOG_INFO, "Notified tonecore with PoE class %s", da_strpoe_class(poe_class));
  } else {
    syslog(LOG_ERR, "Failed to notify tonecore about PoE class");
  }
}

}  // namespace tonecore::tonectl
