#include <cstring>
#include <gtest/gtest.h>

#include "base/tests/support.h"
#include "recorder/readers/bulkfs_allocator/bulkfs_allocator.h"
#include "recorder/readers/bulkfs_allocator/slots.h"

namespace {

// The slot and the pages of a buffer, as the kernel has them.
std::pair<long, long> mapping_of(void* address) {
  std::ifstream maps("/proc/self/maps");
  unsigned long begin, end, offset;
  for (std::string line; std::getline(maps, line);) {
    std::sscanf(line.c_str(), "%lx-%lx %*s %lx", &begin, &end, &offset);
    if (begin == reinterpret_cast<unsigned long>(address))
      return {offset / BULKFS_SLOT_SIZE, (end - begin) / getpagesize()};
  }
  return {-1, -1};
}

TEST(Slots, AreUsedAgainAndComeBackEmpty) {
  const base::TemporaryDirectory cache;
  const auto slots = bulkfs_allocator::create(cache.path().c_str());
  ASSERT_TRUE(slots);
  EXPECT_FALSE(slots->allocate(0));
  EXPECT_FALSE(slots->allocate(BULKFS_SLOT_SIZE + 1));

  void *first = slots->allocate(1), *second = slots->allocate(getpagesize() + 1);
  EXPECT_EQ(mapping_of(first), std::pair(0L, 1L));
  EXPECT_EQ(mapping_of(second), std::pair(1L, 2L));
  std::strcpy(static_cast<char*>(first), "sound");
  slots->release(first);
  void* third = slots->allocate(10);
  EXPECT_EQ(mapping_of(third), std::pair(0L, 1L));
  EXPECT_STREQ(static_cast<char*>(third), "");
  EXPECT_TRUE(std::filesystem::is_empty(cache.path()));
  for (void* buffer : {second, third}) slots->release(buffer);
}

}  // namespace
