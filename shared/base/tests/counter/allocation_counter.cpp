#include "base/tests/allocation_counter.h"

#include <atomic>

namespace {

std::atomic<std::size_t> count;

}  // namespace

std::size_t base::allocations() { return count; }

extern "C" {
#ifdef __SANITIZE_ADDRESS__
void __sanitizer_malloc_hook(const volatile void*, std::size_t) { ++count; }
#else
void* __libc_malloc(std::size_t);
void* __libc_calloc(std::size_t, std::size_t);
void* __libc_realloc(void*, std::size_t);
void* __libc_memalign(std::size_t, std::size_t);

void* malloc(std::size_t size) noexcept { return ++count, __libc_malloc(size); }
void* calloc(std::size_t number, std::size_t size) noexcept { return ++count, __libc_calloc(number, size); }
void* realloc(void* old, std::size_t size) noexcept { return ++count, __libc_realloc(old, size); }
void* aligned_alloc(std::size_t alignment, std::size_t size) noexcept {
  return ++count, __libc_memalign(alignment, size);
}
#endif
}
