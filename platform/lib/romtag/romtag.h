/* libromtag: the tags of the device's boot block. Here each is the first line of the file /etc/romtag/<name>. */
#pragma once

#ifdef __cplusplus
extern "C" {
#endif

/* To be freed with free; NULL when there is no such tag. Any thread may ask. */
char* romtag_get_single(const char* name);

#ifdef __cplusplus
}
#endif
