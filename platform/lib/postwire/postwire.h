/* libpostwire: a device's link to the site's external MQTT broker.
 *
 * The library owns the connection and its settings; callers see only whether the link is activated
 * and connected. All functions may be called from any thread, but for PostWire_delete, which must be
 * the last call on its handle and must not come from a callback. Callbacks run on the library's own
 * thread and must not block.
 *
 * Functions that return an int give 0 for success, POSTWIRE_INACTIVE when there is no connection, and
 * another code for any other failure. On failure *error receives a text, to be freed with g_free. */
#ifndef POSTWIRE_H
#define POSTWIRE_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct PostWire PostWire;

enum { POSTWIRE_OK = 0, POSTWIRE_FAILED = 1, POSTWIRE_INACTIVE = 2 };

/* payload holds length bytes and may be NULL when there are none. */
typedef void (*PostWireMessage)(const char* topic, void* unused, const void* payload, int32_t length, void* user);
typedef void (*PostWireConfigurationChanged)(void* user);
typedef void (*PostWireStatusChanged)(int32_t activated, int32_t connected, void* user);
typedef void (*PostWirePublished)(int32_t code);

/* A client without a message callback; the argument is not used. */
PostWire* PostWire_new(void* unused);
PostWire* PostWire_new2(PostWireMessage on_message, void* user);
/* Starts the link; it needs no broker to succeed. */
int PostWire_init(PostWire* link, char** error);
void PostWire_delete(PostWire* link);

int PostWire_register_configuration_changed_callback(PostWire* link, PostWireConfigurationChanged callback, void* user,
                                                     char** error);
int PostWire_register_status_changed_callback(PostWire* link, PostWireStatusChanged callback, void* user, char** error);

/* status[0]: the link is activated, status[1]: it is connected. */
int PostWire_get_status(PostWire* link, int32_t status[2], char** error);

/* Hands the message over and returns; on_published (may be NULL) tells what became of it. */
int PostWire_publish_async(PostWire* link, const char* topic, int32_t reserved, const void* payload, int32_t length,
                           uint8_t retain, int32_t qos, PostWirePublished on_published, void* unused, char** error);
/* Returns when the message has been sent. */
int PostWire_publish(PostWire* link, const char* topic, int32_t reserved, const void* payload, int32_t length,
                     int32_t retain, int32_t qos, char** error);
/* Subscriptions hold across reconnections until they are taken back. */
int PostWire_subscribe(PostWire* link, const char* topic, uint8_t qos, int32_t reserved, char** error);
int PostWire_unsubscribe(PostWire* link, const char* topic, int32_t reserved, char** error);

#ifdef __cplusplus
}
#endif

#endif
