// A bounded queue between the loop and one other thread, in either direction. Each side waits in its own
// way: tasks of the loop without holding it, the other thread by sleeping. Closing it wakes both; what is
// queued can still be received. Held by shared_ptr: either side may outlive the other.
#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>

#include "audio_common/task.h"

namespace trackvault::player {

template <class T>
class ThreadChannel : public std::enable_shared_from_this<ThreadChannel<T>> {
 public:
  ThreadChannel(const audio_common::asio::any_io_executor& executor, std::size_t capacity)
      : executor_(executor), capacity_(capacity), loop_wakeup_(executor) {}

  // Loop. False when closed.
  audio_common::Task<bool> send(T value) {
    for (;;) {
      {
        std::lock_guard lock(mutex_);
        if (closed_) co_return false;
        if (queue_.size() < capacity_) {
          queue_.push_back(std::move(value));
          thread_wakeup_.notify_one();
          co_return true;
        }
      }
      co_await loop_wakeup_.wait();
    }
  }
  // Loop. Empty when closed and drained.
  audio_common::Task<std::optional<T>> receive() {
    for (;;) {
      {
        std::lock_guard lock(mutex_);
        if (!queue_.empty()) co_return take();
        if (closed_) co_return std::nullopt;
      }
      co_await loop_wakeup_.wait();
    }
  }

  // The other thread. False when closed.
  bool send_blocking(T value) {
    std::unique_lock lock(mutex_);
    thread_wakeup_.wait(lock, [&] { return closed_ || queue_.size() < capacity_; });
    if (closed_) return false;
    queue_.push_back(std::move(value));
    wake_loop();
    return true;
  }
  // The other thread. Empty when closed and drained.
  std::optional<T> receive_blocking() {
    std::unique_lock lock(mutex_);
    thread_wakeup_.wait(lock, [&] { return closed_ || !queue_.empty(); });
    return take_if_any();
  }
  // Any thread; doesn't wait.
  std::optional<T> try_receive() {
    std::lock_guard lock(mutex_);
    return take_if_any();
  }
  // The other thread. Sleeps, but no longer than the channel is open; false when it is closed.
  bool sleep_until(std::chrono::steady_clock::time_point time) {
    std::unique_lock lock(mutex_);
    return !thread_wakeup_.wait_until(lock, time, [&] { return closed_; });
  }

  // Any thread.
  void close() {
    std::lock_guard lock(mutex_);
    closed_ = true;
    thread_wakeup_.notify_all();
    wake_loop();
  }

 private:
  std::optional<T> take_if_any() {
    if (queue_.empty()) return std::nullopt;
    auto value = take();
    wake_loop();
    return value;
  }
  std::optional<T> take() {
    std::optional<T> value(std::move(queue_.front()));
    queue_.pop_front();
    thread_wakeup_.notify_one();
    return value;
  }
  void wake_loop() {
    audio_common::asio::post(executor_, [self = this->shared_from_this()] { self->loop_wakeup_.notify_all(); });
  }

  audio_common::asio::any_io_executor executor_;
  const std::size_t capacity_;
  std::mutex mutex_;
  std::condition_variable thread_wakeup_;
  std::deque<T> queue_;
  bool closed_ = false;
  audio_common::Wakeup loop_wakeup_;
};

}  // namespace trackvault::player
