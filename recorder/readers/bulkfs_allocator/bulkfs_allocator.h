/* libbulkfs-allocator: memory for packets that lies in a file of the recording cache, not in the heap. Each allocator
 * has one sparse file without a name in /var/cache/recorder, and each buffer is a mapping of one slot of it. Any thread
 * may allocate and release. A process may have some 65,000 mappings. */
#ifndef BULKFS_ALLOCATOR_H
#define BULKFS_ALLOCATOR_H

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct bulkfs_allocator bulkfs_allocator;

enum { BULKFS_SLOT_SIZE = 64 << 20 };

/* NULL if the file can't be made. */
bulkfs_allocator* bulkfs_create(void);
/* Its buffers must have been released. Takes NULL. */
void bulkfs_free(bulkfs_allocator* allocator);

/* Zeroed bytes whose blocks are reserved, at least 1 and at most a slot; or NULL. */
void* bulkfs_alloc(bulkfs_allocator* allocator, size_t size);
/* In the form of FFmpeg's callback for releasing a buffer. */
void bulkfs_free_av(void* allocator, uint8_t* address);

/* The system's calls, with offsets of 64 bits. */
int open_wrapper(const char* path, int flags, unsigned mode);
int close_wrapper(int fd);
int ftruncate_wrapper(int fd, int64_t length);
int fallocate_wrapper(int fd, int mode, int64_t offset, int64_t length);
void* mmap_wrapper(void* address, size_t length, int protection, int flags, int fd, int64_t offset);
int munmap_wrapper(void* address, size_t length);

#ifdef __cplusplus
}
#endif

#endif
