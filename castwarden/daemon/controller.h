// The one configuration, and all that must follow it: its file, the routing service, the declared events.
#pragma once

#include <functional>
#include <set>

#include "castwarden/daemon/event_server.h"
#include "castwarden/daemon/mixdesk_handler.h"

namespace castwarden {

class Controller {
 public:
  // `on_changed` is called whenever the list or the switch may have changed.
  Controller(MixDeskHandler& mixdesk, EventServer& events, std::move_only_function<void()> on_changed)
      : mixdesk_(mixdesk), events_(events), on_changed_(std::move(on_changed)) {}

  // Reads the file and puts it in force.
  bool start();

  const Configuration& configuration() const { return configuration_; }
  // An enabled one isn't while another owns the routing service, who came first after a start.
  bool in_force() const { return configuration_.enabled && mixdesk_.owns(); }

  // Puts an edited copy in force and saves it. After a failure all is as it was.
  Checked<> change_to(Configuration wanted);

  void on_send_stream_created(std::string_view id);  // empty where the service didn't name it
  void on_send_stream_removed(std::string_view id);
  // Where that is news, it goes into the audit log and out as an event.
  void on_source_state(std::string_view id, SourceState state);

 private:
  Checked<> switch_to(Configuration& wanted);
  void take_back(bool pushed);
  void sync_from_mixdesk();
  void mirror_internal_sources(Configuration& configuration, std::string_view created = {});
  bool save(const Configuration& configuration);
  void save_streams();
  void announce();

  MixDeskHandler& mixdesk_;
  EventServer& events_;
  std::move_only_function<void()> on_changed_;
  Configuration configuration_;
  std::set<std::string> ended_;  // send streams, of which the routing service may still have some
};

}  // namespace castwarden
