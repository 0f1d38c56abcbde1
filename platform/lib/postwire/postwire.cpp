#include "platform/lib/postwire/postwire.h"

#include <future>
#include <glib.h>

#include "platform/lib/postwire/link.h"

namespace {

int fail(char** error, const char* text, int code = POSTWIRE_FAILED) {
  if (error) *error = g_strdup(text);
  return code;
}

int check(const char* topic, const void* payload, int32_t length, int32_t qos, char** error) {
  if (!topic || mosquitto_pub_topic_check(topic) != MOSQ_ERR_SUCCESS) return fail(error, "invalid topic");
  if (length < 0 || (length > 0 && !payload)) return fail(error, "invalid payload");
  if (qos < 0 || qos > 2) return fail(error, "invalid quality of service");
  return POSTWIRE_OK;
}

std::string text(const void* payload, int32_t length) {
  return length > 0 ? std::string(static_cast<const char*>(payload), static_cast<std::size_t>(length)) : "";
}

}  // namespace

PostWire* PostWire_new(void*) { return PostWire_new2(nullptr, nullptr); }

PostWire* PostWire_new2(PostWireMessage on_message, void* user) { return new PostWire(on_message, user); }

int PostWire_init(PostWire* link, char** error) {
  return link->start() ? POSTWIRE_OK : fail(error, "the link can't be started");
}

void PostWire_delete(PostWire* link) { delete link; }

int PostWire_register_configuration_changed_callback(PostWire* link, PostWireConfigurationChanged callback, void* user,
                                                     char** error) {
  if (!callback) return fail(error, "no callback");
  link->on_configuration_changed(callback, user);
  return POSTWIRE_OK;
}

int PostWire_register_status_changed_callback(PostWire* link, PostWireStatusChanged callback, void* user,
                                              char** error) {
  if (!callback) return fail(error, "no callback");
  link->on_status_changed(callback, user);
  return POSTWIRE_OK;
}

int PostWire_get_status(PostWire* link, int32_t status[2], char**) {
  status[0] = link->activated;
  status[1] = link->connected;
  return POSTWIRE_OK;
}

int PostWire_publish_async(PostWire* link, const char* topic, int32_t, const void* payload, int32_t length,
                           uint8_t retain, int32_t qos, PostWirePublished on_published, void*, char** error) {
  if (const int code = check(topic, payload, length, qos, error)) return code;
  const auto done = [on_published](int code) {
    if (on_published) on_published(code);
  };
  link->publish({topic, text(payload, length), qos, retain != 0, done});
  return POSTWIRE_OK;
}

int PostWire_publish(PostWire* link, const char* topic, int32_t, const void* payload, int32_t length, int32_t retain,
                     int32_t qos, char** error) {
  if (const int code = check(topic, payload, length, qos, error)) return code;
  std::promise<int> sent;
  link->publish({topic, text(payload, length), qos, retain != 0, [&](int code) { sent.set_value(code); }});
  const int code = sent.get_future().get();
  if (code == POSTWIRE_INACTIVE) return fail(error, "not connected", code);
  return code == POSTWIRE_OK ? code : fail(error, "the message was not sent", code);
}

int PostWire_subscribe(PostWire* link, const char* topic, uint8_t qos, int32_t, char** error) {
  if (!topic || mosquitto_sub_topic_check(topic) != MOSQ_ERR_SUCCESS) return fail(error, "invalid topic");
  if (qos > 2) return fail(error, "invalid quality of service");
  link->subscribe(topic, qos);
  return POSTWIRE_OK;
}

int PostWire_unsubscribe(PostWire* link, const char* topic, int32_t, char** error) {
  if (!topic || mosquitto_sub_topic_check(topic) != MOSQ_ERR_SUCCESS) return fail(error, "invalid topic");
  link->unsubscribe(topic);
  return POSTWIRE_OK;
}
