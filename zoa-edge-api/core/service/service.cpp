#include "zoa-edge-api/core/service/service.h"

#include "audio_common/logging.h"
#include "audio_common/race.h"
#include "zoa-edge-api/core/http_server/routes.h"
#include "zoa-edge-api/core/mqtt/trackvault_watch.h"
#include "zoa-edge-api/resource_impls/resources.h"
#include "zoa-edge-api/zoa_center_scheduling/mod.h"

namespace zoa_edge_api {

namespace {

namespace asio = audio_common::asio;

constexpr const char* broker_socket = "/run/sitewright/mosquitto/local/broker.sock";

std::vector<ResourceChange> additions(std::vector<StateEntry> entries) {
  std::vector<ResourceChange> changes;
  for (auto& [path, value] : entries) {
    if (value)
      changes.push_back(ResourceChange::add(std::string(path), std::move(*value)));
    else
      audio_common::log::error("zoa_dezu_api::websocket", "Could not build {}: {}", path, value.error());
  }
  return changes;
}

}  // namespace

Service::Service(asio::any_io_executor executor, Ground ground)
    : executor_(executor),
      ground_(std::move(ground)),
      leader_(executor),
      websocket_([this] { return first_message(); }),
      events_(executor, ground_.site_id, ground_.link, ground_.db, ground_.clock,
              [this] { status_.events_were_lost(); }),
      router_(executor, all_resources(), ground_.db, ground_.checkpoints, leader_, ground_.clock,
              {.notify = std::bind_front(&WebsocketHub::push_notification, &websocket_),
               .publish = std::bind_front(&EventPublisher::publish, &events_),
               .turn_ended = [this] { turn_ended(); }}),
      status_(executor, router_, leader_, ground_.db.reader(), events_, ground_.clock),
      dispatcher_(executor, router_, async_mqtt_client::unix_connector(broker_socket),
                  {.changed = std::bind_front(&Service::site_changed, this),
                   .reconnected = [this] { site_may_have_changed_unheard(); },
                   .caught_up = [this] { caught_up(); }}),
      mqtt_router_(executor, ground_.link),
      outgoing_(executor, outgoing_queue_bound),
      server_(executor, routes(router_, websocket_), ground_.clock),
      tasks_(executor),
      publishing_(executor) {}

Task<std::expected<void, std::string>> Service::start(base::FileDescriptor listener) {
  tasks_.spawn(router_.replay());  // the first turn
  const std::string store_folder(trackvault_folder);
  co_await read_trackvault_db(mqtt_router_, store_folder);

  publishing_.spawn(events_.run());
  tasks_.spawn(status_.run());
  tasks_.spawn(dispatcher_.run());
  tasks_.spawn(watch_trackvault_db(mqtt_router_, store_folder, ground_.clock));
  tasks_.spawn(follow_link());
  tasks_.spawn(zoa_center_scheduling::run(ground_.site_id, mqtt_router_, ground_.link, outgoing_));
  co_return server_.listen(http::Unix{listener.release()});
}

Task<> Service::stop() {
  router_.close();
  // Side by side: a client may be waiting for the end of a turn that one of the other tasks holds.
  audio_common::Tasks closing(executor_);
  closing.spawn(server_.stop(grace));
  co_await audio_common::race(router_.end_of_turn(), ground_.clock.sleep(grace));
  co_await tasks_.stop();
  co_await closing.wait();
  mqtt_router_.close();
}

Task<> Service::last_events() {
  events_.close();
  co_await publishing_.wait();
}

Task<> Service::follow_link() {
  link_changed(ground_.link.is_connected());
  while (const auto event = co_await ground_.link_events->receive()) {
    if (const auto* status = std::get_if<postwire::StatusChanged>(&*event))
      link_changed(status->activated && status->connected);
    if (const auto* message = std::get_if<postwire::Message>(&*event)) mqtt_router_.on_message(*message);
    co_await asio::post(executor_, asio::use_awaitable);  // a subscriber gets its turn before its queue runs over
  }
}

void Service::link_changed(bool connected) {
  events_.set_connected(connected);
  if (!connected) return;
  mqtt_router_.on_connected();
  status_.link_connected();
  server_.note_use();
}

void Service::site_changed(std::string_view collection) {
  status_.site_changed(collection);
  server_.note_use();
}

void Service::look_again() {
  status_.look_again();
  server_.note_use();
}

void Service::turn_ended() {
  look_again();
  if (std::exchange(was_told_amid_a_turn_, false)) tell_paging_state();
}

Task<std::vector<ResourceChange>> Service::first_message() {
  const auto read = [this] { return whole_state(leader_.read_audio_site_data(), ground_.db.reader()); };
  auto entries = read();
  const bool is_whole = std::ranges::all_of(entries, [](const StateEntry& entry) { return entry.value.has_value(); });
  if (!is_whole && router_.turn_is_running()) {
    entries.clear();
    co_await router_.end_of_turn();
    entries = read();
  }
  was_told_amid_a_turn_ |= router_.turn_is_running();
  co_return additions(std::move(entries));
}

// Nothing remembers what listeners were told. The volumes don't wait for the turn in which the paging sources catch up.
void Service::site_may_have_changed_unheard() {
  look_again();
  if (websocket_.has_clients()) websocket_.push_notification(additions({volume_state(leader_.read_audio_site_data())}));
}

void Service::caught_up() {
  status_.publish_states_again();
  tell_paging_state();
}

void Service::tell_paging_state() {
  if (!websocket_.has_clients()) return;
  websocket_.push_notification(additions(paging_state(leader_.read_audio_site_data(), ground_.db.reader())));
}

}  // namespace zoa_edge_api
