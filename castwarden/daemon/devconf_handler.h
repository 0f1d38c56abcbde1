// com.dizo.DeviceConfig1 on /com/dizo/CastWarden. Who may call is the bus policy's decision alone.
#pragma once

#include "castwarden/daemon/controller.h"
#include "jansson_support/jansson_support.h"
#include "sd_bus_support/handles.h"

namespace castwarden {

class DevConfHandler {
 public:
  explicit DevConfHandler(Controller& controller) : controller_(controller) {}
  DevConfHandler(const DevConfHandler&) = delete;

  bool serve(sd_bus* bus);

 private:
  using Response = Checked<jansson_support::Json>;
  struct Call {
    const char *path, *request;
  };

  template <Response (DevConfHandler::*method)(Call)>
  int answer(sd_bus_message* message);
  Response get(Call call);
  Response set(Call call);
  Response add(Call call);
  Response remove(Call call);
  Response put_in_force(Checked<> edited, Configuration wanted, jansson_support::Json response);

  Controller& controller_;
  sd_bus_support::Slot object_;
};

}  // namespace castwarden
