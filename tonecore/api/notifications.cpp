// What other services decide, on its way to the backends.
#include "tonecore/api/amplifier.h"
#include "tonecore/api/setting.h"
#include "tonecore/api/tables.h"

using namespace tonecore;

da_error da_notify_get_required_value_type(int property, int* value_type) {
  if (property < 0 || property >= DA_PROPERTY_COUNT) return DA_ERROR_INTERNAL;
  if (!value_type) return DA_ERROR_INVALID_ARGUMENT;
  *value_type = property == DA_PROPERTY_HARDWARE_GAIN ? DA_VALUE_DOUBLE : DA_VALUE_INT;
  return DA_OK;
}

da_error da_notify_property_change(const da_port* port, const da_property_notification* notification) {
  int required = DA_VALUE_NONE;
  if (!notification || !da_strvalue_type(notification->value_type) ||
      da_notify_get_required_value_type(static_cast<int>(notification->property), &required)) {
    return DA_ERROR_INVALID_ARGUMENT;
  }
  if (notification->value_type != required) {
    syslog(LOG_WARNING, "Notify was called with the wrong value type '%d' when the desired value type is '%d'",
           notification->value_type, required);
    return DA_ERROR_INVALID_ARGUMENT;
  }
  if (notification->property == DA_PROPERTY_POE_CLASS) return set_poe_class(notification->value.integer);

  const auto tables = all_tables(port);
  if (!tables) return DA_ERROR_INTERNAL;
  da_error result = DA_ERROR_NOT_SUPPORTED;
  for (const da_vtable* table : *tables) {
    if (const auto notify = table->notify[notification->property]) result = notify(port, notification);
  }
  return result;
}
