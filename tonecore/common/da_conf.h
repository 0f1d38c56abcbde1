/* The settings store: one JSON document for each port and level, read once and then kept. The product's and the
 * defaults' documents are only read; a change goes to the user's and is on the disk when the call returns.
 * One store for the process, for one thread at a time. */
#pragma once

#include <jansson.h>

#include "da_port.h"

#ifdef __cplusplus
extern "C" {
#endif

enum {
  /* The levels, in the order in which they are searched. */
  CONF_USER = 1,     /* /etc/vereviz/tonecore/conf/hwid/<HWID>_d0o1c0.json */
  CONF_PRODUCT = 2,  /* /usr/share/tonecore/conf/hwid/<HWID>_d0o1c0.json */
  CONF_DEFAULTS = 4, /* /usr/share/tonecore/conf/defaults/defaults_oc0.json */
  CONF_WALK_UP = 8,  /* on each level, try the higher ports too; reported: found at one of them */
  CONF_AT_PORT = 16, /* only reported: found at the port itself */
  CONF_MERGE = 32,   /* go on searching, and add the members that the first value lacks */
  CONF_EVERYWHERE = CONF_USER | CONF_PRODUCT | CONF_DEFAULTS | CONF_WALK_UP,
};

/* With CONF_MERGE the value is the caller's; without, it is borrowed until its document changes.
 * `found`, if given, tells on which levels and at which ports. */
da_error conf_read_key_value(const da_port* port, const char* key, json_t** value, unsigned flags, unsigned* found);
/* NULL deletes the key. A failure to save is only logged, and the next update tries again. */
da_error conf_update_key_value(const da_port* port, const char* key, json_t* value);
/* While set, updates succeed and do nothing. Gives what was set before. */
bool conf_set_ignore_writes(bool ignore);
/* Forgets the documents and the HWID; the next use reads them again. */
void conf_free(void);

bool conf_add_flag(unsigned* flags, unsigned mask);
bool conf_remove_flag(unsigned* flags, unsigned mask);
bool conf_any_flags_set(unsigned flags, unsigned mask);

typedef struct conf_backend {
  char* lib;
  char *codec, *device; /* may be NULL */
} conf_backend;
/* The product's "backends" of the port's device: the caller's list of conf_backend. */
da_error conf_util_get_device_backends(const da_port* port, pk_list** backends);

enum { CONF_HWID_FROM_ROMTAG, CONF_HWID_FROM_DBUS };
/* Any other type ends the process. */
void conf_set_hwid_read_type(int type);
/* The text is to be freed with free. Gives a da_error, or the negative error number of a call that failed. */
int dbus_get_hwid(char** hwid);
void dbus_free(void);

#ifdef __cplusplus
}
#endif
