// Hears the leader's notifications on the local broker and hands each change to the resource that follows its
// collection. Owned by the service, on the loop's thread. Changes for a resource that takes turns wait in a queue of
// their own, so that a device that hangs holds up no other.
#pragma once

#include <deque>
#include <functional>
#include <string>

#include "async_mqtt_client/mqtt_client.h"
#include "zoa-edge-api/core/api_router/api_router.h"

namespace zoa_edge_api {

class SiteDispatcher {
 public:
  struct Hooks {
    std::function<void(std::string_view collection)> changed;  // for every notification, before a resource has it
    std::function<void()> reconnected;                         // and subscribed, after a time without the broker
    std::function<void()> caught_up;  // the resources that take turns, after notifications were missed
  };
  SiteDispatcher(audio_common::asio::any_io_executor executor, ApiRouter& router,
                 async_mqtt_client::Connector connector, Hooks hooks);

  Task<> run();  // until it is cancelled

 private:
  struct Notification {
    ApiResource* resource;
    std::string topic;
    std::vector<AudioSiteNotificationBody> changes;
  };
  Task<> keep_subscribed();
  Task<> receive();
  Task<> handle_audio_site_message(async_mqtt_client::Message message);
  Task<> take_turns();
  Task<bool> hand_over(const Notification& notification);  // whether all of it could be followed
  void ask_to_catch_up(bool missed);

  ApiRouter& router_;
  Hooks hooks_;
  async_mqtt_client::MqttClient client_;
  std::deque<Notification> waiting_;
  std::uint64_t attempts_ = 0;  // to connect
  std::uint64_t reconnects_ = 0;
  bool catch_up_is_due_ = true;
  bool has_missed_ = true;  // until it has caught up: what came before the start
  audio_common::Wakeup reconnected_, work_;
};

}  // namespace zoa_edge_api
