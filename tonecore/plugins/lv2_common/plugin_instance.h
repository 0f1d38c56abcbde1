/* liblv2-dyn-common: makes an LV2 instance of a plain description of a processor. It keeps the ports, sees which
 * controls have changed and calls the processor. The host calls an instance from one thread at a time; a run
 * allocates nothing. */
#pragma once

#include <lv2/core/lv2.h>
#include <stdbool.h>
#include <stddef.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct plugin_definition {
  const char* name; /* begins its log lines */
  void* user_data;
  double sample_rate;
  /* The ports are numbered in this order. */
  size_t audio_inputs, audio_outputs, control_inputs;
  void (*run)(void* user_data, const float* const* inputs, float* const* outputs, size_t frames);
  /* The others are optional. This one is called before the first run after an activation or a control's change. */
  bool (*update)(void* user_data, size_t max_block_length, const float* controls, size_t control_count,
                 double sample_rate);
  void (*activate)(void* user_data);
  void (*cleanup)(void* user_data);
} plugin_definition;

typedef struct plugin_instance {
  plugin_definition definition;
  bool needs_update;
  size_t max_block_length; /* what the host says, or one second */
  float** ports;
  float* controls; /* as the processor last heard of them */
} plugin_instance;

plugin_instance* plugin_instance_new(const plugin_definition* definition, const LV2_Feature* const* features);
/* Leaves the user data alone, unlike the cleanup. */
void plugin_instance_free(plugin_instance* instance);

/* For an LV2_Descriptor. */
void plugin_instance_connect_port(LV2_Handle instance, uint32_t index, void* buffer);
void plugin_instance_activate(LV2_Handle instance);
void plugin_instance_run(LV2_Handle instance, uint32_t frames);
void plugin_instance_cleanup(LV2_Handle instance);

#ifdef __cplusplus
}
#endif
