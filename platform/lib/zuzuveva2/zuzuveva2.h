/* zuzuveva2: says whether a user may perform an action. Its calls block, and must not run side by side.
 *
 * This stand-in reads /etc/zuzuveva2/rules at every call. A line is a user and a shell pattern of the actions that are
 * allowed to it: "root *", "installer com.dizo.Zeva1.Control.*". */
#ifndef ZUZUVEVA2_H
#define ZUZUVEVA2_H

#include <stdbool.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { DORUR2_FAILED = 1, DORUR2_UNKNOWN_USER = 2, DORUR2_NOT_ALLOWED = 3 };

/* Zeroed by the caller; filled when a call answers false. */
typedef struct dorur2_error {
  int32_t code;
  char message[256];
} dorur2_error;

bool dorur2_init(dorur2_error* error);
bool dorur2_check_username(const char* user, const char* action, dorur2_error* error);
void dorur2_release(void);

#ifdef __cplusplus
}
#endif

#endif
