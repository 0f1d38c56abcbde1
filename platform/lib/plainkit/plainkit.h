/* libplainkit: lists, texts and files. A list belongs to one thread at a time. */
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <sys/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Keeps the order of insertion. It copies neither keys nor values, and owns them only once it knows how to destroy
 * them; what it refuses stays the caller's. */
typedef struct pk_list pk_list;
typedef void (*pk_destroy_func)(void* owned);
/* The key is NULL where the element has none. */
typedef bool (*pk_list_func)(const char* key, void* value, void* unused, void* user);

pk_list* pk_list_new(void);
void pk_list_register_destroy_value_func(pk_list* list, pk_destroy_func destroy);
void pk_list_register_destroy_key_func(pk_list* list, pk_destroy_func destroy);
bool pk_list_add(pk_list* list, void* value);
/* False when the key exists. */
bool pk_list_add_key(pk_list* list, const char* key, void* value);
bool pk_list_get_key(const pk_list* list, const char* key, void** value);
/* Ends with false at the first call that gives false. */
bool pk_list_for_each(const pk_list* list, pk_list_func function, void* user);
bool pk_list_remove_key(pk_list* list, const char* key);
size_t pk_list_size(const pk_list* list);
void pk_list_free(pk_list* list);

/* NULL entries never match. */
bool pk_reverse_str_lookup(const char* const* texts, size_t count, const char* text, size_t* index);
/* The whole text as a decimal number. */
bool pk_str_to_int(const char* text, int* number);

/* True when it exists afterwards. Its parent must exist. */
bool pk_create_directory(const char* path, mode_t mode);
/* After a power cut the file has its old or its new content; after true, the new one. */
bool pk_write_file_with_sync(const char* path, const void* data, size_t length, mode_t mode);
/* A new list that owns the bare names, sorted. */
bool pk_get_files_in_folder(const char* directory, const char* suffix, pk_list** names);

#ifdef __cplusplus
}
#endif
