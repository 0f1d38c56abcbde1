// The link to the site's external broker, over the device's library `libpostwire`, which owns the
// connection and its settings.
//
// A cheap handle: copies share the library's client, which ends with the last of them. Any thread may
// call; calls are serialised. What the library reports arrives in the inbox given at creation, for
// the loop thread to read. The last handle must not die inside a library callback, so the inbox's
// events hold none.
#pragma once

#include <expected>
#include <memory>
#include <string>
#include <string_view>
#include <variant>

#include "async_mqtt_client/qos.h"
#include "audio_common/task.h"

namespace postwire {

using async_mqtt_client::Qos;

struct Message {
  std::string topic;
  std::string payload;  // empty where the message had none
};
struct ConfigurationChanged {};  // the device's settings of the external broker
struct StatusChanged {
  bool activated;
  bool connected;
};
using PostWireEvent = std::variant<Message, ConfigurationChanged, StatusChanged>;

// The services use room for 100. A full inbox loses events: the library's threads never wait.
using Events = audio_common::Inbox<PostWireEvent>;

class PostWireClient {
 public:
  // Runs on the blocking pool. Fails with the library's text.
  static audio_common::Task<std::expected<PostWireClient, std::string>> create(std::shared_ptr<Events> events);

  bool is_connected() const;

  // Returns at once; failures are logged. A payload over 128000 bytes is replaced by an error object.
  void publish(std::string_view topic, std::string_view payload, Qos qos, bool retain) const;

  // The error text names the topic and the library's reason.
  std::expected<void, std::string> subscribe(std::string_view topic, Qos qos) const;
  std::expected<void, std::string> unsubscribe(std::string_view topic) const;

 private:
  class Link;
  explicit PostWireClient(std::shared_ptr<Link> link) : link_(std::move(link)) {}
  std::shared_ptr<Link> link_;
};

}  // namespace postwire
