// A producer takes a ticket, finds the ticket's slot in a chain of buffers, fills it and publishes it. The consumer
// takes the earliest published slot. A buffer that it has left is retired, and released only when every producer that
// may still hold its address has published.
#include <atomic>
#include <cstring>
#include <memory>
#include <new>
#include <optional>

#include "analytics/common/assertion.h"
#include "analytics/metrics/prbmtrcs.h"

struct mpscq_buffer_list {
  std::unique_ptr<uint32_t[]> slots;  // each: state, checksum, record
  std::atomic<mpscq_buffer_list*> next, prev;
  size_t head;        // the consumer's index
  uint64_t position;  // its tickets begin at 32 times this
  uint64_t stamp;     // the next ticket when the tail moved on; valid once `mark` is set
  mpscq_buffer_list* garbage_next;
  std::atomic<uint32_t> mark;
};

namespace {

using analytics::require;
using Buffer = mpscq_buffer_list;

constexpr size_t buffer_size = 32;
constexpr uint32_t empty = 0, set = 44, handled = 105583;

// Tickets begin at -32 and wrap, so only differences tell their order.
int64_t distance(uint64_t from, uint64_t to) { return static_cast<int64_t>(to - from); }
uint64_t first_ticket(const Buffer& buffer) { return buffer.position * buffer_size; }

uint32_t simple_checksum(const void* record, size_t size) {
  const auto* bytes = static_cast<const unsigned char*>(record);
  uint32_t sum = 2938576;
  for (uint32_t word; size >= sizeof word; bytes += sizeof word, size -= sizeof word) {
    std::memcpy(&word, bytes, sizeof word);
    sum = ((sum >> 11) | (sum << 11)) ^ word;
  }
  for (; size > 0; --size) sum = ((sum >> 3) | (sum << 3)) ^ *bytes++;
  return sum;
}

class Slot {
 public:
  Slot(const mpscq& queue, const Buffer& buffer, size_t index)
      : words_(&buffer.slots[index * queue.slot_stride / sizeof(uint32_t)]), size_(queue.data_size) {}

  bool operator==(const Slot&) const = default;
  uint32_t state() const { return std::atomic_ref(words_[0]).load(); }
  void fill(const void* record) const {
    std::memcpy(words_ + 2, record, size_);
    words_[1] = simple_checksum(record, size_);
  }
  void publish() const { std::atomic_ref(words_[0]).store(set, std::memory_order_release); }
  void take(void* out, const char* check) const {
    std::memcpy(out, words_ + 2, size_);
    require(words_[1] == simple_checksum(out, size_), check, "mpscq_dequee");
    std::atomic_ref(words_[0]).store(handled);
  }

 private:
  uint32_t* words_;
  size_t size_;
};

Buffer* mpscq_buffer_list_new(mpscq& queue, Buffer* prev, uint64_t position) {
  Buffer* buffer = std::atomic_ref(queue.spare).exchange(nullptr);
  if (!buffer) buffer = new (std::nothrow) Buffer();
  require(buffer, "buff != NULL", __func__);
  const size_t bytes = buffer_size * queue.slot_stride;
  if (!buffer->slots) buffer->slots.reset(new (std::nothrow) uint32_t[bytes / sizeof(uint32_t)]);
  require(buffer->slots != nullptr, "newArr != NULL", __func__);
  std::memset(buffer->slots.get(), 0, bytes);
  buffer->next = nullptr;
  buffer->prev = prev;
  buffer->head = 0;
  buffer->position = position;
  buffer->stamp = 0;
  buffer->garbage_next = nullptr;
  buffer->mark = 0;
  return buffer;
}

void release(mpscq& queue, Buffer* buffer) {
  Buffer* none = nullptr;
  if (!std::atomic_ref(queue.spare).compare_exchange_strong(none, buffer)) delete buffer;
}

// Makes the buffer that follows where there is none yet.
Buffer* successor(mpscq& queue, Buffer& buffer) {
  Buffer* next = buffer.next;
  if (next) return next;
  Buffer* made = mpscq_buffer_list_new(queue, &buffer, buffer.position + 1);
  if (buffer.next.compare_exchange_strong(next, made)) return made;
  release(queue, made);
  return next;
}

Buffer& buffer_of(mpscq& queue, uint64_t ticket) {
  const std::atomic_ref tail(queue.tail_of_queue);
  Buffer* buffer = tail;
  for (; distance(first_ticket(*buffer), ticket) >= int64_t{buffer_size}; buffer = tail) {
    Buffer* expected = buffer;
    if (!tail.compare_exchange_strong(expected, successor(queue, *buffer))) continue;
    buffer->stamp = std::atomic_ref(queue.tail);
    buffer->mark = handled;
  }
  while (distance(first_ticket(*buffer), ticket) < 0) {
    buffer = buffer->prev;
    require(buffer, "prev != NULL", "mpscq_enquee");
  }
  return *buffer;
}

void retire(mpscq& queue, Buffer& buffer, const char* check) {
  require(!buffer.garbage_next, check, __func__);
  Buffer*& link = queue.garbage_tail ? queue.garbage_tail->garbage_next : queue.garbage_head;
  require(!link, "this->garbage_tail->garbage_next == NULL", __func__);
  queue.garbage_tail = link = &buffer;
}

// False when the head stays: it has slots left, or is still the tail.
bool mpscq_move_to_next(mpscq& queue) {
  Buffer& old = *queue.head_of_queue;
  if (old.head < buffer_size || &old == std::atomic_ref(queue.tail_of_queue).load()) return false;
  Buffer* next = old.next;
  if (!next) return false;
  queue.head_of_queue = next;
  next->prev = nullptr;
  retire(queue, old, "head_of_queue->garbage_next == NULL");

  // Whoever saw a buffer as the tail holds a ticket below its stamp.
  while (Buffer* oldest = queue.garbage_head) {
    if (oldest->mark != handled || distance(oldest->stamp + 1, first_ticket(*next)) <= 0) break;
    queue.garbage_head = oldest->garbage_next;
    if (!queue.garbage_head) queue.garbage_tail = nullptr;
    release(queue, oldest);
  }
  return true;
}

// Takes a used-up buffer out of the middle of the chain, so that one stalled producer costs little memory. Its links
// stay, for producers that are walking through it.
void mpscq_fold(mpscq& queue, Buffer& buffer) {
  Buffer *prev = buffer.prev, *next = buffer.next;
  if (!prev || !next) return;
  prev->next = next;
  next->prev = prev;
  buffer.slots.reset();
  retire(queue, buffer, "temp_head_of_queue->garbage_next == NULL");
}

std::optional<Slot> first_set_slot(mpscq& queue) {
  for (Buffer* buffer = queue.head_of_queue; buffer; buffer = buffer->next) {
    bool used_up = true;
    for (size_t index = buffer->head; index < buffer_size; ++index) {
      const Slot slot(queue, *buffer, index);
      const uint32_t state = slot.state();
      if (state == set) return slot;
      used_up &= state == handled;
    }
    if (used_up) mpscq_fold(queue, *buffer);
  }
  return {};
}

// Looks past a slot that is still being written. A producer may have published an earlier record since the scan passed
// its slot, so a find counts only when a second scan ends at it too.
int mpscq_rescan(mpscq& queue, void* out) {
  std::optional<Slot> found = first_set_slot(queue);
  if (!found) return 0;
  for (std::optional<Slot> again; (again = first_set_slot(queue)) != found; found = again)
    require(again.has_value(), "scanHeadOfQueue != NULL", __func__);
  found->take(out, "tempN->checksum == simple_checksum(data, this->data_size)");
  return 1;
}

}  // namespace

void mpscq_create(mpscq* queue, size_t data_size) {
  *queue = {.buffer_size = buffer_size, .data_size = data_size, .slot_stride = 8 + (data_size + 3) / 4 * 4};
  queue->head_of_queue = queue->tail_of_queue = mpscq_buffer_list_new(*queue, nullptr, (uint64_t{1} << 59) - 1);
  queue->tail = first_ticket(*queue->head_of_queue);
}

uint32_t mpscq_enquee(mpscq* queue, const void* record) {
  const uint64_t ticket = std::atomic_ref(queue->tail).fetch_add(1);
  Buffer& buffer = buffer_of(*queue, ticket);
  const size_t index = ticket - first_ticket(buffer);
  require(index < buffer_size, "index < buffer_size", __func__);
  const Slot slot(*queue, buffer, index);
  slot.fill(record);
  if (index == 1) successor(*queue, buffer);  // in advance, so that producers seldom compete for it
  slot.publish();
  return static_cast<uint32_t>(ticket);
}

int mpscq_dequee(mpscq* queue, void* out) {
  for (;;) {
    Buffer& buffer = *queue->head_of_queue;
    if (buffer.head == buffer_size) {
      if (!mpscq_move_to_next(*queue)) return 0;
      continue;
    }
    const Slot slot(*queue, buffer, buffer.head);
    switch (slot.state()) {
      case handled:
        ++buffer.head;
        continue;
      case set:
        slot.take(out, "n->checksum == simple_checksum(data, this->data_size)");
        ++buffer.head;
        mpscq_move_to_next(*queue);
        return 1;
      case empty:
        if (first_ticket(buffer) + buffer.head == std::atomic_ref(queue->tail).load()) return 0;
        return mpscq_rescan(*queue, out);
      default:
        return 0;
    }
  }
}

void mpscq_destroy(mpscq* queue) {
  while (const std::unique_ptr<Buffer> buffer{queue->garbage_head}) queue->garbage_head = buffer->garbage_next;
  while (const std::unique_ptr<Buffer> buffer{queue->head_of_queue}) queue->head_of_queue = buffer->next;
  delete queue->spare;
  *queue = {};
}
