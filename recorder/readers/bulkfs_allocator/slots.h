// The slots of one cache file. Any thread may call. The lock covers the books only: the system calls, which take a
// hundred times as long, run outside it, so that the reading and the recording thread don't wait for each other.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

#include "base/file_descriptor.h"

struct bulkfs_allocator {
 public:
  static std::unique_ptr<bulkfs_allocator> create(const char* folder);

  void* allocate(std::size_t size);
  void release(void* address);

 private:
  struct Allocation {
    std::uint32_t id;
    std::size_t length;
  };

  bulkfs_allocator() = default;
  std::optional<std::uint32_t> take_id();
  void* map(Allocation allocation, std::size_t size) const;
  void clear(std::uint32_t id);

  base::FileDescriptor file_;
  std::size_t page_size_ = 0;
  std::uint32_t slot_count_ = 0;

  std::mutex lock_;
  std::vector<std::uint32_t> free_ids_;  // the latest is used first, so that the file's live part stays small
  std::uint32_t next_id_ = 0;            // the lowest that was never handed out
  std::unordered_map<void*, Allocation> allocations_;
};
