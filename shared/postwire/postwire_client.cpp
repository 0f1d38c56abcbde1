#include "postwire/postwire_client.h"

#include <glib.h>
#include <postwire.h>

#include "audio_common/logging.h"
#include "json/json.h"
#include "json/utf8.h"

namespace postwire {

namespace {

namespace log = audio_common::log;

constexpr std::size_t longest_payload = 128000;

// The library's error text, taken over.
class Error {
 public:
  Error() = default;
  Error(const Error&) = delete;
  ~Error() { g_free(text_); }
  char** out() { return &text_; }
  std::string_view text() const { return text_ ? text_ : ""; }

 private:
  char* text_ = nullptr;
};

// Library callbacks: they run on its threads and only offer to the inbox.
void offer(void* user, PostWireEvent event, std::string_view what) {
  static constexpr std::string_view reasons[] = {"", "send failed because channel is full",
                                                 "send failed because receiver is gone"};
  const auto offered = static_cast<Events*>(user)->offer(std::move(event));
  if (offered == Events::Offer::taken) return;
  log::warn("postwire", "try_send failed on external MQTT {}: {}", what, reasons[static_cast<std::size_t>(offered)]);
}

void on_message(const char* topic, void*, const void* payload, std::int32_t length, void* user) {
  if (!user) return;
  const auto* const bytes = static_cast<const char*>(payload);
  offer(
      user,
      Message{json::valid_utf8(topic), bytes && length > 0 ? std::string(bytes, static_cast<std::size_t>(length)) : ""},
      "message");
}
void on_configuration_changed(void* user) { offer(user, ConfigurationChanged{}, "settings changed"); }
void on_status_changed(std::int32_t activated, std::int32_t connected, void* user) {
  offer(user, StatusChanged{activated != 0, connected != 0}, "status changed");
}
void on_published(std::int32_t code) {
  if (code == POSTWIRE_INACTIVE) {
    log::info("postwire", "Failed to publish to external MQTT, client is inactive.");
  } else if (code != POSTWIRE_OK) {
    log::error("postwire", "Failed to publish external MQTT message. Error in callback ({}).", code);
  }
}

std::string too_large(std::string_view topic, std::size_t size) {
  const json::Object error{{"domain", "InvalidState"},
                           {"message", fmt::format("Message on topic {} was too large: {} bytes.", topic, size)},
                           {"reason", "MessageTooLarge"}};
  return json::compact(json::Object{{"error", error}});
}

}  // namespace

// The library's client and what its callbacks use. The client goes first: until then they may still come.
class PostWireClient::Link {
 public:
  explicit Link(std::shared_ptr<Events> given)
      : events(std::move(given)), handle(PostWire_new2(on_message, events.get())) {}
  Link(const Link&) = delete;
  ~Link() { PostWire_delete(handle); }

  const std::shared_ptr<Events> events;
  ::PostWire* const handle;
  std::mutex mutex;  // for every library call
};

audio_common::Task<std::expected<PostWireClient, std::string>> PostWireClient::create(std::shared_ptr<Events> events) {
  using Created = std::expected<PostWireClient, std::string>;
  auto connect = [events = std::move(events)]() -> Created {
    auto link = std::make_shared<Link>(events);
    Error error;
    const bool failed = PostWire_init(link->handle, error.out()) != POSTWIRE_OK ||
                        PostWire_register_configuration_changed_callback(link->handle, on_configuration_changed,
                                                                         events.get(), error.out()) != POSTWIRE_OK ||
                        PostWire_register_status_changed_callback(link->handle, on_status_changed, events.get(),
                                                                  error.out()) != POSTWIRE_OK;
    if (failed) return std::unexpected(std::string(error.text()));
    return PostWireClient(std::move(link));
  };
  return audio_common::blocking(std::move(connect));
}

bool PostWireClient::is_connected() const {
  const std::lock_guard lock(link_->mutex);
  std::int32_t status[2] = {};
  Error error;
  if (const int code = PostWire_get_status(link_->handle, status, error.out())) {
    log::error("postwire", "Failed to get external MQTT status ({}): {}.", code, error.text());
    return false;
  }
  const auto [activated, connected] = status;
  if (activated && !connected) log::warn("postwire", "External MQTT broker is disconnected.");
  return activated && connected;
}

void PostWireClient::publish(std::string_view topic, std::string_view payload, Qos qos, bool retain) const {
  // The library would read the topic up to there, and the message reach somebody else.
  if (topic.find('\0') != topic.npos)
    return log::error("postwire", "Failed to publish external MQTT message: the topic holds a zero byte.");
  const std::lock_guard lock(link_->mutex);
  std::string substitute;
  if (payload.size() > longest_payload) {
    log::error("postwire", "Message on topic {} was too large to publish.", topic);
    substitute = too_large(topic, payload.size());
    payload = substitute;
  }
  Error error;
  const int code = PostWire_publish_async(link_->handle, std::string(topic).c_str(), 0, payload.data(),
                                          static_cast<std::int32_t>(payload.size()), retain, static_cast<int>(qos),
                                          on_published, nullptr, error.out());
  if (code) log::error("postwire", "Failed to publish external MQTT message ({}): {}.", code, error.text());
}

std::expected<void, std::string> PostWireClient::subscribe(std::string_view topic, Qos qos) const {
  const std::lock_guard lock(link_->mutex);
  Error error;
  const int code =
      PostWire_subscribe(link_->handle, std::string(topic).c_str(), static_cast<std::uint8_t>(qos), 0, error.out());
  if (!code) return {};
  return std::unexpected(
      fmt::format("Failed to subscribe to external MQTT messages on topic {} ({}): {}.", topic, code, error.text()));
}

std::expected<void, std::string> PostWireClient::unsubscribe(std::string_view topic) const {
  const std::lock_guard lock(link_->mutex);
  Error error;
  const int code = PostWire_unsubscribe(link_->handle, std::string(topic).c_str(), 0, error.out());
  if (!code) return {};
  return std::unexpected(
      fmt::format("Failed to unsubscribe to external MQTT messages on topic {} ({}): {}.", topic, code, error.text()));
}

}  // namespace postwire
