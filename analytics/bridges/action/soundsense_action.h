/* libsoundsense, a plug-in of the action engine: it tells every input of the analytics service that the device's own
 * speaker is playing, or that there is a disturbance. All calls and reports are on the thread of the engine's main
 * context. */
#ifndef SOUNDSENSE_ACTION_H
#define SOUNDSENSE_ACTION_H

#include <glib.h>
#include <nodetree.h>

G_BEGIN_DECLS

typedef struct soundsense_action soundsense_action;

enum {
  PLUGIN_VALIDATED = 0,
  PLUGIN_INITIALIZED = 1,
  PLUGIN_CALL_FINISHED = 2,
  PLUGIN_ABORTED = 4,
  PLUGIN_DESTROYED = 5
};

/* The error, or NULL, is only lent. */
typedef void (*plugin_status_callback)(void* user_data, int status, GError* error);

extern const int TIMEOUT_MS;

/* The configuration has the tags plugin, sofile and action_id; the last is "internalSpeakerActive",
 * "continuousAudioDisturbance" or "transientAudioDisturbance". NULL for any other. */
soundsense_action* plugin_create(const nodetree_node* configuration, void* unused1, void* unused2, void* unused3,
                                 plugin_status_callback callback, void* user_data);
void plugin_validate(soundsense_action* action);
void plugin_initialize(soundsense_action* action);
/* Each makes one call per input, and each call reports when it has finished, also after a failure. */
void plugin_start(soundsense_action* action);
void plugin_stop(soundsense_action* action);
int plugin_check_running(soundsense_action* action);
/* These three cancel the calls under way; after the last, nothing more is reported. A stop that follows one of the
 * first two still ends what the start began, without a report. */
void plugin_abort(soundsense_action* action);
void plugin_destroy(soundsense_action* action);
void plugin_free(soundsense_action* action);

G_END_DECLS

#endif
