// Follows the routing service's streams: those that it sends come and go, those that it receives change their state.
// The SIP service counts as connected while a SIP source exists, and hears when that source is held back.
#pragma once

#include <jansson.h>

#include "castwarden/daemon/controller.h"
#include "castwarden/daemon/sip_handler.h"
#include "sd_bus_support/owner_match.h"

namespace castwarden {

class StreamWatcher {
 public:
  StreamWatcher(sd_bus* bus, Controller& controller, MixDeskHandler& mixdesk, SipHandler::Times times);
  StreamWatcher(const StreamWatcher&) = delete;
  ~StreamWatcher();

  // `on_replaced`: another process is the routing service now, which knows nothing of what the last one was told.
  bool subscribe(glib_support::Function on_replaced);
  // After every change of the list or the switch, and once at the start.
  void follow_configuration();

 private:
  bool follow_sip_source();  // true when the SIP service has just connected
  void on_status_update(sd_bus_message* signal);
  void on_create(sd_bus_message* signal);
  void on_remove(sd_bus_message* signal);
  void apply_status(const char* report);
  void apply_sip_status(const json_t* stream);

  sd_bus* bus_;
  Controller& controller_;
  MixDeskHandler& mixdesk_;
  SipHandler sip_;
  std::optional<std::string> sip_id_;  // none before the first look; empty while there is no SIP source
  bool ignored_reports_ = false;       // while the controller was disabled
  std::vector<std::unique_ptr<sd_bus_support::OwnerMatch>> matches_;
};

}  // namespace castwarden
