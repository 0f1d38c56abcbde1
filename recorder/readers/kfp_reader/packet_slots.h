// The cache's slots as packet buffers. Whichever thread drops a packet, the read thread gives its slot back, before it
// takes the next: an unmapping interrupts every other thread that is running, and that one nearly always is. Owned by
// the reader's record, and outlives its packets.
#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

#include "base/owned.h"
#include "recorder/readers/bulkfs_allocator/bulkfs_allocator.h"

namespace recorder::kfp {

class PacketSlots {
 public:
  using Allocator = base::Owned<bulkfs_allocator, bulkfs_free>;

  explicit PacketSlots(Allocator allocator) : allocator_(std::move(allocator)) {}
  ~PacketSlots() { release_spent(); }

  bulkfs_allocator* allocator() const { return allocator_.get(); }

  std::uint8_t* take(std::size_t size) {
    release_spent();
    return static_cast<std::uint8_t*>(bulkfs_alloc(allocator(), size));
  }

  void drop(std::uint8_t* slot) {
    std::lock_guard guard(lock_);
    spent_.push_back(slot);
  }

 private:
  void release_spent() {
    std::vector<std::uint8_t*> spent;
    {
      std::lock_guard guard(lock_);
      spent.swap(spent_);
    }
    for (std::uint8_t* slot : spent) bulkfs_free_av(allocator(), slot);
  }

  Allocator allocator_;
  std::mutex lock_;
  std::vector<std::uint8_t*> spent_;
};

}  // namespace recorder::kfp
