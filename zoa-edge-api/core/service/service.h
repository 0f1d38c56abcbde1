// Everything that serves one site, from the open databases to the last event. Owned by the main task, on the loop's
// thread: start(), then stop(), perhaps clean_up(), and last_events() before it is let go.
#pragma once

#include "audio_common/site_settings.h"
#include "base/file_descriptor.h"
#include "http/server.h"
#include "zoa-edge-api/core/mqtt/mqtt_router.h"
#include "zoa-edge-api/core/mqtt/outgoing_queue.h"
#include "zoa-edge-api/core/mqtt/site_dispatcher.h"
#include "zoa-edge-api/core/service/status_reporter.h"
#include "zoa-edge-api/core/websocket/websocket_hub.h"

namespace zoa_edge_api {

// What a running change is given when the service has to end.
inline constexpr std::chrono::seconds grace{5};

class Service {
 public:
  struct Ground {
    Uuid site_id;
    DbManager& db;
    CheckpointStore& checkpoints;
    postwire::PostWireClient link;
    std::shared_ptr<postwire::Events> link_events;
    audio_common::Clock& clock;
  };
  Service(audio_common::asio::any_io_executor executor, Ground ground);

  Task<std::expected<void, std::string>> start(base::FileDescriptor listener);
  Task<> stop();  // a change that outlasts the grace is left to the next replay
  Task<> clean_up() { return router_.cleanup(); }
  Task<> last_events();

 private:
  Task<> follow_link();
  void link_changed(bool connected);
  void site_changed(std::string_view collection);
  void look_again();
  void turn_ended();
  Task<std::vector<ResourceChange>> first_message();
  void site_may_have_changed_unheard();
  void caught_up();
  void tell_paging_state();

  audio_common::asio::any_io_executor executor_;
  Ground ground_;
  LeaderClient leader_;
  WebsocketHub websocket_;
  bool was_told_amid_a_turn_ = false;  // a listener, of what may yet be undone
  EventPublisher events_;
  ApiRouter router_;
  StatusReporter status_;
  SiteDispatcher dispatcher_;
  MqttRouter mqtt_router_;
  OutgoingQueue outgoing_;
  http::Server server_;
  audio_common::Tasks tasks_, publishing_;
};

}  // namespace zoa_edge_api
