// One answer from one task to another. The asker keeps the PendingReply and sends its Reply along with the request;
// each end sees when the other has gone. Belongs to the loop's thread.
#pragma once

#include "audio_common/task.h"

namespace audio_common {

template <class T>
class PendingReply;

template <class T>
class Reply {
 public:
  Reply(Reply&&) = default;
  ~Reply() {
    if (const auto slot = slot_.lock()) {
      slot->settled = true;
      slot->wakeup.notify_one();
    }
  }

  // False when the asker has gone.
  bool send(T value) {
    const Reply used = std::move(*this);
    const auto slot = used.slot_.lock();
    if (slot) slot->value.emplace(std::move(value));
    return slot != nullptr;
  }

 private:
  friend PendingReply<T>;
  struct Slot {
    explicit Slot(const asio::any_io_executor& executor) : wakeup(executor) {}
    std::optional<T> value;
    bool settled = false;
    Wakeup wakeup;
  };
  explicit Reply(std::weak_ptr<Slot> slot) : slot_(std::move(slot)) {}

  std::weak_ptr<Slot> slot_;
};

template <class T>
class PendingReply {
 public:
  explicit PendingReply(const asio::any_io_executor& executor) : slot_(std::make_shared<Slot>(executor)) {}
  PendingReply(PendingReply&&) = default;

  Reply<T> sender() { return Reply<T>(slot_); }  // to be taken once

  // Empty when the other end went without an answer.
  Task<std::optional<T>> wait() {
    while (!slot_->settled) co_await slot_->wakeup.wait();
    // Where both tasks were cancelled together, this one unwinds here and takes no loss for a fault.
    if (!slot_->value) co_await asio::post(asio::use_awaitable);
    co_return std::move(slot_->value);
  }

 private:
  using Slot = typename Reply<T>::Slot;
  std::shared_ptr<Slot> slot_;
};

}  // namespace audio_common
