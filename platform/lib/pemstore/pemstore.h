/* libpemstore: the named sets of the device's certificates. A set is a folder in libpemkit's root.
 * For one thread at a time, between pemstore_init and pemstore_release. */
#ifndef PEMSTORE_H
#define PEMSTORE_H

#include <stdbool.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct PemstoreSet PemstoreSet;

/* False on a device without a store. */
bool pemstore_init(void);
/* Ends the life of all sets that were looked up. */
void pemstore_release(void);

/* NULL when there is no such set. */
const PemstoreSet* pemstore_lookup(const char* name);
/* Below the root, without a "/" at either end. */
const char* pemstore_get_path(const PemstoreSet* set);

#ifdef __cplusplus
}
#endif

#endif
