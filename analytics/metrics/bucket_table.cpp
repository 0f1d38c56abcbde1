#include "analytics/metrics/bucket_table.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <utility>

namespace analytics::metrics {

namespace {

constexpr size_t first_arena_size = 512;

bucket_slot& slot_at(uint32_t reference) { return *reinterpret_cast<bucket_slot*>(string_storage + reference - 1); }

// Leaves at least one byte free beyond the entry.
bool make_room(size_t bytes) {
  if (string_storage_length + bytes < string_storage_size) return true;
  const size_t size = 2 * string_storage_size;
  void* grown = size <= UINT32_MAX ? std::realloc(string_storage, size) : nullptr;
  if (!grown) return false;
  string_storage = static_cast<char*>(grown);
  string_storage_size = size;
  return true;
}

uint32_t append(const void* data, size_t size, size_t alignment) {
  const size_t offset = (string_storage_length + alignment - 1) / alignment * alignment;
  std::memcpy(string_storage + offset, data, size);
  string_storage_length = offset + size;
  return static_cast<uint32_t>(offset + 1);
}

}  // namespace

BucketTable::BucketTable() {
  string_storage = static_cast<char*>(std::malloc(first_arena_size));
  if (!string_storage) exit_for_memory(first_arena_size);
  string_storage_size = first_arena_size;
}

BucketTable::~BucketTable() {
  std::free(std::exchange(string_storage, nullptr));
  string_storage_size = string_storage_length = 0;
  std::ranges::fill(buckets, bucket_slot{});
}

void BucketTable::add(const metric_point& point) {
  bucket_slot& head = buckets[(point.hash ^ (point.hash >> 16)) % std::size(buckets)];
  uint32_t last = 0;  // the end of the chain, unless that is the head
  for (bucket_slot* slot = &head; slot->name; slot = &slot_at(last)) {
    if (std::strcmp(name_of(*slot), point.name) == 0)
      return minmaxmean_fp_bucket_update(&slot->bucket, 1, point.value, point.value, point.value);
    if (!slot->next) break;
    last = slot->next;
  }

  const size_t name_size = std::strlen(point.name) + 1;
  if (!make_room(name_size + (head.name ? sizeof(bucket_slot) + alignof(bucket_slot) : 0))) return;
  const bucket_slot added{append(point.name, name_size, 1), 0, {1, point.value, point.value, point.value}};
  if (head.name)
    (last ? slot_at(last) : head).next = append(&added, sizeof added, alignof(bucket_slot));
  else
    head = added;
}

void BucketTable::reset_statistics() {
  for (Cursor cursor; bucket_slot* slot = cursor.next();) slot->bucket = {};
}

bucket_slot* BucketTable::Cursor::next() {
  bucket_slot* slot = chain_ ? &slot_at(chain_) : nullptr;
  for (; !slot && next_head_ < std::size(buckets); ++next_head_)
    if (buckets[next_head_].name) slot = &buckets[next_head_];
  chain_ = slot ? slot->next : 0;
  return slot;
}

}  // namespace analytics::metrics
