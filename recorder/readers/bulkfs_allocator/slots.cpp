#include "recorder/readers/bulkfs_allocator/slots.h"

#include <fcntl.h>
#include <sys/mman.h>

#include "glib_support/log.h"
#include "recorder/readers/bulkfs_allocator/bulkfs_allocator.h"

using glib_support::log_warning;

namespace {

std::int64_t offset_of(std::uint32_t id) { return std::int64_t{id} * BULKFS_SLOT_SIZE; }

}  // namespace

std::unique_ptr<bulkfs_allocator> bulkfs_allocator::create(const char* folder) {
  std::unique_ptr<bulkfs_allocator> slots(new bulkfs_allocator);
  slots->page_size_ = sysconf(_SC_PAGESIZE);
  const std::int64_t length = (std::int64_t{1} << 44) - slots->page_size_;  // the most that ext4 allows
  slots->slot_count_ = length / BULKFS_SLOT_SIZE;
  slots->file_ = base::FileDescriptor(open_wrapper(folder, O_RDWR | O_EXCL | O_NOATIME | O_CLOEXEC | O_TMPFILE, 0660));
  if (!slots->file_ || ftruncate_wrapper(slots->file_.get(), length) != 0) {
    log_warning("Could not create the cache file in {}: {}", folder, g_strerror(errno));
    return nullptr;
  }
  return slots;
}

void* bulkfs_allocator::allocate(std::size_t size) {
  if (size > BULKFS_SLOT_SIZE) return nullptr;
  const auto id = take_id();
  if (!id) {
    log_warning("Could not find free bulkfs id");
    return nullptr;
  }
  const Allocation allocation{*id, (size + page_size_ - 1) / page_size_ * page_size_};
  void* address = map(allocation, size);
  if (!address) {
    clear(*id);
    return nullptr;
  }
  std::lock_guard guard(lock_);
  allocations_.emplace(address, allocation);
  return address;
}

void bulkfs_allocator::release(void* address) {
  std::unique_lock guard(lock_);
  const auto entry = allocations_.extract(address);
  guard.unlock();
  const Allocation* alloc_info = entry ? &entry.mapped() : nullptr;
  g_assert(alloc_info != NULL);
  if (munmap_wrapper(address, alloc_info->length) != 0) {
    log_warning("Could not munmap id {}: {}", alloc_info->id, g_strerror(errno));
  }
  clear(alloc_info->id);
}

std::optional<std::uint32_t> bulkfs_allocator::take_id() {
  std::lock_guard guard(lock_);
  if (free_ids_.empty()) return next_id_ < slot_count_ ? std::optional(next_id_++) : std::nullopt;
  const std::uint32_t id = free_ids_.back();
  free_ids_.pop_back();
  return id;
}

// The blocks are reserved first: on a full disk, writing to a bare mapping would end the process.
void* bulkfs_allocator::map(Allocation allocation, std::size_t size) const {
  const auto [id, length] = allocation;
  if (fallocate_wrapper(file_.get(), FALLOC_FL_KEEP_SIZE, offset_of(id), length) != 0) {
    log_warning("Could not fallocate id {} at {} size {} alloc_size {}: {}", id, offset_of(id), size, length,
                g_strerror(errno));
    return nullptr;
  }
  void* address = mmap_wrapper(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, file_.get(), offset_of(id));
  if (address != MAP_FAILED) return address;
  log_warning("Could not mmap id {} size {}: {}", id, size, g_strerror(errno));
  return nullptr;
}

// The id is free only once the hole is there, which would otherwise hit the next owner's bytes.
void bulkfs_allocator::clear(std::uint32_t id) {
  if (fallocate_wrapper(file_.get(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, offset_of(id), BULKFS_SLOT_SIZE) !=
      0) {
    log_warning("Could not free {} with fallocate: {}", id, g_strerror(errno));
  }
  std::lock_guard guard(lock_);
  free_ids_.push_back(id);
}
