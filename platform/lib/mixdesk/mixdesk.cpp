#include "mixdesk.h"

#include <cstring>

#include "jansson_support/jansson_support.h"
#include "sd_bus_support/handles.h"

namespace {

constexpr const char *desk = "com.dizo.MixDesk", *netrecv = "com.dizo.MixDesk.Netrecv",
                     *netsend = "com.dizo.MixDesk.Netsend";

char* call(sd_bus* bus, const char* interface, const char* method, const char* request) {
  sd_bus_support::Message reply;
  if (sd_bus_call_method(bus, desk, "/com/dizo/MixDesk", interface, method, nullptr, base::out(reply), "s", request) <
      0)
    return nullptr;
  const char* text;
  return sd_bus_message_read(reply.get(), "s", &text) > 0 ? ::strdup(text) : nullptr;
}

}  // namespace

char* com_dizo_MixDesk_DeviceInfo_Get(sd_bus* bus, const char* text) { return call(bus, desk, "GetDeviceInfo", text); }
char* com_dizo_MixDesk_Take_Ownership(sd_bus* bus, const char* text) { return call(bus, desk, "TakeOwnership", text); }
char* com_dizo_MixDesk_Remove_Ownership(sd_bus* bus, const char* text) {
  return call(bus, desk, "RemoveOwnership", text);
}
char* com_dizo_MixDesk_Recv_Set(sd_bus* bus, const char* text) { return call(bus, netrecv, "RecvSet", text); }
char* com_dizo_MixDesk_Recv_Get_Status(sd_bus* bus, const char* text) {
  return call(bus, netrecv, "RecvGetStatus", text);
}
char* com_dizo_MixDesk_Send_Get(sd_bus* bus, const char* text) { return call(bus, netsend, "SendGet", text); }
char* com_dizo_MixDesk_Send_Set(sd_bus* bus, const char* text) { return call(bus, netsend, "SendSet", text); }

bool mix_desk_dbus_check_call_successful(const char* reply, char** message) {
  const auto parsed = jansson_support::parse(reply ? reply : "");
  if (!parsed) return false;
  const json_t* const error = json_object_get(parsed->get(), "error");
  if (json_is_string(error) && message) *message = ::strdup(json_string_value(error));
  return !error;
}
