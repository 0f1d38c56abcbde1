/* liblevelhub: the client of the audio control service com.dizo.LevelHub. Everything happens on the caller's bus and
 * on the thread that runs it. Ids are decimal texts; inputs, and apart from them outputs, count through all devices. */
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <systemd/sd-bus.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct lh_channel {
  const char *id, *path;
  bool has_gain, has_mute;
  int32_t gain; /* dB */
  bool mute;
} lh_channel;

typedef struct lh_signaling_type {
  const char* name;
  const lh_channel* channels;
  size_t channel_count;
} lh_signaling_type;

typedef struct lh_connection_type {
  const char* name;
  const lh_signaling_type* signaling_types;
  size_t signaling_type_count;
} lh_connection_type;

/* An input or an output. */
typedef struct lh_connection {
  const char *id, *path;
  const char* connection_type_selected; /* may be NULL */
  const lh_connection_type* connection_types;
  size_t connection_type_count;
} lh_connection;

typedef struct lh_device {
  const char* id;
  const lh_connection* inputs;
  size_t input_count;
  const lh_connection* outputs;
  size_t output_count;
} lh_device;

typedef struct lh_devices {
  const lh_device* devices;
  size_t count;
} lh_devices;

/* As they are now. NULL when the service is absent or has none. */
lh_devices* lh_get_devices(sd_bus* bus);
void lh_device_free_devices(lh_devices* devices);

typedef struct lh_property {
  const char* name; /* NULL ends a list */
  char type;        /* 's', 'i' or 'b': which member holds the value */
  const char* text;
  int32_t integer;
  bool flag;
} lh_property;

/* The list lives as long as the call, in which its subscription must not be freed. */
typedef void (*lh_handler)(const lh_property* changed, void* user);
typedef struct lh_subscription lh_subscription;

/* NULL when nothing is subscribed. Only the service itself is listened to. */
lh_subscription* lh_sub_connection_props(sd_bus* bus, const lh_connection* connection, lh_handler handler, void* user);
lh_subscription* lh_sub_channel_props(sd_bus* bus, const lh_channel* channel, lh_handler handler, void* user);
void lh_free_subscription(lh_subscription* subscription);

#ifdef __cplusplus
}
#endif
