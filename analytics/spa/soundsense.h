/* The SoundSense interface: what an analytics host and its SPA plug-ins share. The layouts are fixed.
 *
 * The host calls `process` on its audio thread and everything else on one control thread. Its order is `init`,
 * `activate`, any number of buffers, `deactivate`, `destroy`; a method that a plug-in lacks is null. */
#ifndef SOUNDSENSE_H
#define SOUNDSENSE_H

#include <assert.h>
#include <spa/buffer/buffer.h>
#include <spa/param/audio/raw.h>
#include <spa/pod/builder.h>
#include <spa/utils/dict.h>
#include <spa/utils/hook.h>

#define SPA_TYPE_INTERFACE_SoundSense_BASE "Spa:Pointer:Interface:SoundSense:"
#define SPA_VERSION_SOUNDSENSE 4
#define SPA_VERSION_SOUNDSENSE_METHODS 3

struct spa_soundsense_topic {
  const char* name;
  const char* nice_name;
  const char* name_space; /* "tns1" or "ravaded" */
};

struct spa_soundsense_event {
  const char* name;
  const char* description;
  uint8_t reserved_flag;
  uint8_t data_flag;                                /* its data are measured values */
  uint8_t state_flag;                               /* its data are a detected condition */
  const struct spa_soundsense_topic* const* topics; /* a path, first element first */
  uint64_t n_topics;
  uint64_t reserved;
};

struct spa_soundsense {
  struct spa_interface iface;
  const char* description;
  const char* name;
  const char* schema; /* the file name of the settings' JSON schema, or null */
  const void* reserved;
  const struct spa_soundsense_event* const* events;
  uint64_t n_events;
  /* The host's two fields; it clears them where it has no use for them. */
  int (*event_updated)(struct spa_soundsense* interface, uint32_t index);
  void* host_data;
};

struct spa_soundsense_audio_info {
  struct spa_audio_info_raw raw;
  char source_name[64];   /* "AudioDevice<d>Input<i>[.<suffix>]" */
  char input_name[64];    /* "internal" is the built-in microphone */
  char config_prefix[64]; /* joined to input_name by a '.', it forms a configuration key */
};

struct spa_soundsense_methods {
  uint32_t version;
  int (*init)(void* object, const struct spa_soundsense_audio_info* info, const struct spa_dict* config);
  void (*destroy)(void* object);
  int (*activate)(void* object);
  void (*deactivate)(void* object);
  /* The next three return how many there are. */
  int (*enum_props)(void* object, int32_t index, struct spa_pod** prop, struct spa_pod_builder* builder);
  int (*enum_events)(void* object, int32_t index, struct spa_pod** event, struct spa_pod_builder* builder);
  int (*get_params)(void* object, struct spa_pod_builder* builder); /* into a Struct that the caller has opened */
  int (*set_params)(void* object, const struct spa_pod* params);
  void (*process)(void* object, struct spa_buffer* buffer);
};

static_assert(sizeof(struct spa_soundsense_topic) == 24, "layout");
static_assert(sizeof(struct spa_soundsense_event) == 48 && offsetof(struct spa_soundsense_event, state_flag) == 18 &&
                  offsetof(struct spa_soundsense_event, topics) == 24,
              "layout");
static_assert(sizeof(struct spa_soundsense) == 96 && offsetof(struct spa_soundsense, description) == 32 &&
                  offsetof(struct spa_soundsense, events) == 64 && offsetof(struct spa_soundsense, event_updated) == 80,
              "layout");
static_assert(sizeof(struct spa_soundsense_audio_info) == 464 &&
                  offsetof(struct spa_soundsense_audio_info, source_name) == 272,
              "layout");
static_assert(sizeof(struct spa_soundsense_methods) == 80 && offsetof(struct spa_soundsense_methods, process) == 72,
              "layout");

#endif
