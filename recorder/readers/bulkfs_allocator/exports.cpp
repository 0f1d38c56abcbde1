#include <fcntl.h>
#include <sys/mman.h>

#include "recorder/readers/bulkfs_allocator/bulkfs_allocator.h"
#include "recorder/readers/bulkfs_allocator/slots.h"

bulkfs_allocator* bulkfs_create() { return bulkfs_allocator::create("/var/cache/recorder").release(); }
void bulkfs_free(bulkfs_allocator* allocator) { delete allocator; }
void* bulkfs_alloc(bulkfs_allocator* allocator, size_t size) { return allocator->allocate(size); }
void bulkfs_free_av(void* allocator, uint8_t* address) { static_cast<bulkfs_allocator*>(allocator)->release(address); }

int open_wrapper(const char* path, int flags, unsigned mode) { return open64(path, flags, mode); }
int close_wrapper(int fd) { return close(fd); }
int ftruncate_wrapper(int fd, int64_t length) { return ftruncate64(fd, length); }
int fallocate_wrapper(int fd, int mode, int64_t offset, int64_t length) {
  return fallocate64(fd, mode, offset, length);
}
void* mmap_wrapper(void* address, size_t length, int protection, int flags, int fd, int64_t offset) {
  return mmap64(address, length, protection, flags, fd, offset);
}
int munmap_wrapper(void* address, size_t length) { return munmap(address, length); }
