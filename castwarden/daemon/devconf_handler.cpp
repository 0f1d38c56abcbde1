#include "castwarden/daemon/devconf_handler.h"

#include "castwarden/model/properties.h"
#include "glib_support/log.h"
#include "jansson_support/bus_text.h"

namespace castwarden {

using jansson_support::object;

template <DevConfHandler::Response (DevConfHandler::*method)(DevConfHandler::Call)>
int DevConfHandler::answer(sd_bus_message* message) {
  const char *unit, *version;
  Call call;
  if (const int result = sd_bus_message_read(message, "ssss", &unit, &version, &call.path, &call.request); result < 0)
    return result;
  Response response = (this->*method)(call);
  const Json body =
      response ? std::move(*response) : object("code", int(response.error().code), "message", response.error().message);
  return sd_bus_reply_method_return(message, "bs", int(response.has_value()),
                                    jansson_support::dump_for_bus(body.get()).c_str());
}

bool DevConfHandler::serve(sd_bus* bus) {
  using Self = DevConfHandler;
  using sd_bus_support::message_handler;
  constexpr auto anybody = SD_BUS_VTABLE_UNPRIVILEGED;
  static const sd_bus_vtable methods[]{
      SD_BUS_VTABLE_START(0),
      SD_BUS_METHOD("Get", "ssss", "bs", message_handler<&Self::answer<&Self::get>>, anybody),
      SD_BUS_METHOD("Set", "ssss", "bs", message_handler<&Self::answer<&Self::set>>, anybody),
      SD_BUS_METHOD("Add", "ssss", "bs", message_handler<&Self::answer<&Self::add>>, anybody),
      SD_BUS_METHOD("Remove", "ssss", "bs", message_handler<&Self::answer<&Self::remove>>, anybody),
      SD_BUS_VTABLE_END};
  constexpr const char* path = "/com/dizo/CastWarden";
  if (sd_bus_add_object_vtable(bus, base::out(object_), path, "com.dizo.DeviceConfig1", methods, this) >= 0)
    return true;
  glib_support::log_error("Failed to add object {}", path);
  glib_support::log_error("Failed to add devconf vtable");
  return false;
}

DevConfHandler::Response DevConfHandler::get(Call call) {
  Response value = get_property(controller_.configuration(), call.path);
  if (!value) return value;
  return object("data", std::move(*value));
}

DevConfHandler::Response DevConfHandler::set(Call call) {
  Configuration wanted = controller_.configuration();
  const Checked<> edited = set_property(wanted, call.path, call.request);
  return put_in_force(edited, std::move(wanted), object());
}

DevConfHandler::Response DevConfHandler::add(Call call) {
  Configuration wanted = controller_.configuration();
  const Checked<SourceConfig> added = add_requested_source(wanted, call.request);
  if (!added) return std::unexpected(added.error());
  return put_in_force({}, std::move(wanted), object("data", source_to_json(*added, Form::Api)));
}

DevConfHandler::Response DevConfHandler::remove(Call call) {
  Configuration wanted = controller_.configuration();
  const Checked<> edited = remove_named_source(wanted, call.path);
  return put_in_force(edited, std::move(wanted), object());
}

DevConfHandler::Response DevConfHandler::put_in_force(Checked<> edited, Configuration wanted, Json response) {
  if (edited) edited = controller_.change_to(std::move(wanted));
  if (!edited) return std::unexpected(edited.error());
  jansson_support::set(response, "status", "success");
  return response;
}

}  // namespace castwarden
