// Values for every task that listens. A receiver gets what is sent after it has subscribed; one that falls behind
// loses the oldest values and is told so once. The sender never waits. Belongs to the loop's thread.
#pragma once

#include <expected>
#include <vector>

#include "audio_common/task.h"

namespace audio_common {

enum class NoValue : std::uint8_t { empty, lagged, closed };

template <class T>
class Broadcast {
  struct Queue {
    explicit Queue(const asio::any_io_executor& executor) : readable(executor) {}
    std::deque<T> values;
    bool lagged = false, closed = false;
    Wakeup readable;
    Wakeup* reader = &readable;
  };

 public:
  class Receiver {
   public:
    explicit Receiver(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}
    Receiver(Receiver&&) = default;
    Receiver& operator=(Receiver&&) = default;

    std::expected<T, NoValue> try_receive() {
      if (std::exchange(queue_->lagged, false)) return std::unexpected(NoValue::lagged);
      if (queue_->values.empty()) return std::unexpected(queue_->closed ? NoValue::closed : NoValue::empty);
      T value = std::move(queue_->values.front());
      queue_->values.pop_front();
      return value;
    }
    // For those to whom a lag is nothing: the oldest value that is still there.
    std::optional<T> try_next() {
      queue_->lagged = false;
      auto value = try_receive();
      return value ? std::optional<T>(std::move(*value)) : std::nullopt;
    }
    // Waits for it; empty when the sender has gone.
    Task<std::optional<T>> next() {
      while (queue_->values.empty() && !queue_->closed) co_await queue_->reader->wait();
      co_return try_next();
    }
    void wakes(Wakeup& reader) { queue_->reader = &reader; }  // as a Channel does

   private:
    std::shared_ptr<Queue> queue_;
  };

  Broadcast(asio::any_io_executor executor, std::size_t capacity)
      : executor_(std::move(executor)), capacity_(capacity) {}
  Broadcast(const Broadcast&) = delete;
  ~Broadcast() {
    for_each_queue([](Queue& queue) { queue.closed = true; });
  }

  Receiver subscribe() {
    auto queue = std::make_shared<Queue>(executor_);
    queues_.push_back(queue);
    return Receiver(std::move(queue));
  }

  // False when nobody listens.
  [[nodiscard]] bool send(const T& value) {
    for_each_queue([&](Queue& queue) {
      queue.values.push_back(value);
      if (queue.values.size() <= capacity_) return;
      queue.values.pop_front();
      queue.lagged = true;
    });
    return !queues_.empty();
  }

 private:
  void for_each_queue(const auto& change) {
    std::erase_if(queues_, [](const auto& queue) { return queue.expired(); });
    for (const auto& held : queues_) {
      const auto queue = held.lock();
      change(*queue);
      queue->reader->notify_one();
    }
  }

  asio::any_io_executor executor_;
  std::size_t capacity_;
  std::vector<std::weak_ptr<Queue>> queues_;
};

}  // namespace audio_common
