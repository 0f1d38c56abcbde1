#include "tonecore/tonectl/notify.h"

#include <cstring>
#include <tonecore.h>

#include "tonecore/common/messages.h"

namespace tonecore::tonectl {
namespace {

bool send(const da_port* port, const da_property_notification& notification) {
  const da_error error = da_notify_property_change(port, &notification);
  if (!error || error == DA_ERROR_NOT_SUPPORTED) return true;
  syslog(LOG_ERR, "Failed to notify '%s' (error: '%s')%s", printable(da_strproperty_type(notification.property)),
         error_text(error), on(port).c_str());
  return false;
}

bool notify_gain(const da_port& port, double gain) {
  if (!send(&port, {DA_PROPERTY_HARDWARE_GAIN, DA_VALUE_DOUBLE, {.real = gain}})) return false;
  syslog(LOG_INFO, "Notified DSP with gain '%.02lf' dB%s", gain, on(&port).c_str());
  return true;
}

bool notify_mute(const da_port& port, bool mute) {
  if (!notify(&port, DA_PROPERTY_HARDWARE_MUTE, mute)) return false;
  syslog(LOG_INFO, "Notified DSP with mute '%s'%s", mute ? "muted" : "not muted", on(&port).c_str());
  return true;
}

bool notify_two_way(const da_port& port, bool active) {
  const bool notified = notify(&port, DA_PROPERTY_TWO_WAY_COMMUNICATION, active);
  syslog(notified ? LOG_INFO : LOG_WARNING, "%s two-way communication status '%s'%s",
         notified ? "Notified DSP with" : "Failed to notify", active ? "active" : "inactive", on(&port).c_str());
  return notified;
}

bool set_aec(const da_port& port, bool enabled) {
  const da_error error = da_set_aec_1(&port, DA_UNSET, enabled);
  if (error && error != DA_ERROR_NOT_SUPPORTED) {
    syslog(LOG_WARNING, "Failed to apply AEC API internally (error: '%s')%s", error_text(error), on(&port).c_str());
  }
  return !error;
}

}  // namespace

bool notify(const da_port* port, int property, int value) {
  return send(port, {static_cast<std::uint32_t>(property), DA_VALUE_INT, {.integer = value}});
}

bool notify_connection_type(const da_port& port, const char* name) {
  const auto type = named(name, da_strconnection_type);
  if (!type) syslog(LOG_WARNING, "Ignoring invalid input type '%s'", name);
  if (!type || !notify(&port, DA_PROPERTY_CONNECTION_TYPE, *type)) return false;
  syslog(LOG_INFO, "Notified DSP with input type '%s'", name);
  return true;
}

bool notify_gain_and_mute(const da_port& port, std::optional<double> gain, std::optional<bool> mute) {
  const bool gain_notified = !gain || notify_gain(port, *gain);
  return (!mute || notify_mute(port, *mute)) && gain_notified;
}

void apply_echo_cancelling(const da_port& port, bool enabled) {
  if (enabled && set_aec(port, true)) notify_two_way(port, true);
  if (!enabled && notify_two_way(port, false)) set_aec(port, false);
}

std::optional<int> named(const char* name, const char* (*name_of)(int)) {
  for (int value = 0; const char* known = name_of(value); ++value) {
    if (!std::strcmp(known, name)) return value;
  }
  return std::nullopt;
}

}  // namespace tonecore::tonectl
