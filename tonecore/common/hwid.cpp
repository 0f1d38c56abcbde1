#include "tonecore/common/hwid.h"

#include <expected>
#include <optional>
#include <romtag.h>

#include "da_conf.h"
#include "sd_bus_support/handles.h"
#include "sd_bus_support/system_bus.h"
#include "tonecore/common/lists.h"
#include "tonecore/common/messages.h"

namespace tonecore {
namespace {

constexpr const char* service = "com.dizo.BasicDeviceInfo1";
constexpr const char* hwid_key = "HardwareID";

int source = CONF_HWID_FROM_ROMTAG;
std::optional<std::string> known;
sd_bus_support::Bus bus;

std::expected<const char*, da_error> hwid_in(sd_bus_message* reply) {
  if (sd_bus_message_enter_container(reply, SD_BUS_TYPE_ARRAY, "{ss}") <= 0) return std::unexpected(DA_ERROR_INTERNAL);
  const char *key = nullptr, *value = nullptr;
  int read = 0;
  while ((read = sd_bus_message_read(reply, "{ss}", &key, &value)) > 0) {
    if (!std::strcmp(key, hwid_key)) return value;
  }
  if (read < 0) return std::unexpected(DA_ERROR_INTERNAL);
  syslog(LOG_WARNING, "The response from Basic Device Info did not contain the key '%s'", hwid_key);
  return std::unexpected(DA_ERROR_NOT_FOUND);
}

base::Allocated<char> ask() {
  base::Allocated<char> text;
  if (source == CONF_HWID_FROM_DBUS) {
    dbus_get_hwid(base::out(text));
  } else {
    text.reset(romtag_get_single("HWID"));
    if (!text) syslog(LOG_ERR, "Failed to retrieve HWID from romtag");
  }
  return text;
}

}  // namespace

const std::string* hwid() {
  if (known) return &*known;
  const auto text = ask();
  if (!text) return nullptr;
  if (std::strchr(text.get(), '/')) {
    syslog(LOG_ERR, "The HWID '%s' can't be part of a file's name", text.get());
    return nullptr;
  }
  return &known.emplace(text.get());
}

void forget_hwid() { known.reset(); }

}  // namespace tonecore

using namespace tonecore;

void conf_set_hwid_read_type(int type) {
  if (type != CONF_HWID_FROM_ROMTAG && type != CONF_HWID_FROM_DBUS) {
    syslog(LOG_ERR, "Unknown fetching HWID type - aborting");
    std::abort();
  }
  source = type;
}

int dbus_get_hwid(char** hwid) {
  if (const int opened = bus ? 0 : sd_bus_support::open_system_bus(base::out(bus)); opened < 0) {
    syslog(LOG_ERR, "Failed to connect to system bus with error %s", std::strerror(-opened));
    return DA_ERROR_INTERNAL;
  }
  sd_bus_support::ErrorOut error;
  sd_bus_support::Message reply;
  const int called = sd_bus_call_method(bus.get(), service, "/com/dizo/BasicDeviceInfo1", service, "Get", error,
                                        base::out(reply), "as", 1, hwid_key);
  if (called < 0) {
    syslog(LOG_ERR, "Failed to retrieve HWID from Basic Device Info using '%s' function (error '%s')", "Get",
           error.message());
    return called;
  }
  const auto text = hwid_in(reply.get());
  if (!text) {
    syslog(LOG_ERR, "Failed to parse the response from Basic Device Info when asking for HWID (error '%s')",
           error_text(text.error()));
    return text.error();
  }
  *hwid = copy_text(*text);
  return DA_OK;
}

void dbus_free() { bus.reset(); }
