/* libconfscan: reads a configuration file of the device, entry by entry.
 *
 *   [Audio]
 *   NbrOfConfigs=1
 *
 * Blanks around names and values don't count. Lines that begin with # or ; are comments. A parser is one thread's. */
#ifndef CONFSCAN_H
#define CONFSCAN_H

#ifdef __cplusplus
extern "C" {
#endif

typedef struct confscan confscan;

typedef struct confscan_entry {
  const char* group; /* "" before the first one */
  const char* name;
  const char* value;
} confscan_entry;

confscan* confscan_new(void);
void confscan_free(confscan* parser);

/* 0 if the file can't be read, or has a line that is none of the above; confscan_parse_err_str then says why. */
int confscan_load_cfg(confscan* parser, const char* path);
const char* confscan_parse_err_str(confscan* parser);

/* In the order of the file, then NULL. An entry holds until the parser's next call. */
const confscan_entry* confscan_get_next_cfg(confscan* parser);

#ifdef __cplusplus
}
#endif

#endif
