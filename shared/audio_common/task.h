// The services' tasks: coroutines on the one thread of the process's io_context, and what they wait
// with. Everything here belongs to that thread, but for `blocking`, whose function runs on the pool,
// and `Inbox::offer`, which any thread may call.
//
// A cancelled task gets boost::system::system_error (operation_aborted) at its next co_await and
// unwinds.
//
// Within a co_await expression GCC 12 destroys three kinds of temporaries once too often, where they
// hold anything that has a destructor: a struct without constructors that is made there, a lambda
// that captures by value, and a choice between objects, `a ? f() : T()`. Such a value gets a name on
// the line before. Calls, their results, moves, constructors and lambdas that capture by reference
// are safe.
#pragma once

#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/thread_pool.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <deque>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <variant>

namespace audio_common {

namespace asio = boost::asio;

template <class T = void>
using Task = asio::awaitable<T>;

// Wakes tasks that wait for a condition: `while (!condition) co_await wakeup.wait();`
class Wakeup {
 public:
  explicit Wakeup(asio::any_io_executor executor)
      : timer_(std::move(executor), asio::steady_timer::time_point::max()) {}
  Task<> wait();
  Task<> wait_until(asio::steady_timer::time_point time);  // for its only waiter, who goes through a Clock
  void notify_one() { timer_.cancel_one(); }
  void notify_all() { timer_.cancel(); }

 private:
  asio::steady_timer timer_;
};

// The running tasks of one owner. An exception that leaves a task, other than its cancellation, ends the process.
class Tasks {
 public:
  explicit Tasks(asio::any_io_executor executor) : executor_(executor), ended_(std::move(executor)) {}
  Tasks(const Tasks&) = delete;
  ~Tasks();  // all tasks must have ended: await stop() first

  void spawn(Task<> task);
  bool empty() const { return running_.empty(); }
  Task<> wait();  // until all have ended by themselves
  Task<> stop();  // cancels all and waits for their end; must not be awaited by one of them
  void cancel();  // cancels all without waiting

 private:
  struct Running {
    asio::cancellation_signal cancel;
  };
  asio::any_io_executor executor_;
  Wakeup ended_;
  std::list<Running> running_;
};

// A bounded queue between tasks. What a full one means is the sender's choice: wait, or go without.
template <class T>
class Channel {
 public:
  Channel(const asio::any_io_executor& executor, std::size_t capacity)
      : capacity_(capacity), readable_(executor), writable_(executor) {}
  Channel(const Channel&) = delete;

  // False when full or closed; the value is then left as it was.
  bool try_send(T&& value) {
    if (closed_ || queue_.size() >= capacity_) return false;
    queue_.push_back(std::move(value));
    reader_->notify_one();
    return true;
  }
  bool try_send(const T& value) { return try_send(T(value)); }

  // Waits for room; false when closed.
  Task<bool> send(T value) {
    while (!closed_ && queue_.size() >= capacity_) co_await writable_.wait();
    co_return try_send(std::move(value));
  }

  // Waits for a value; empty when closed and drained.
  Task<std::optional<T>> receive() {
    while (queue_.empty() && !closed_) co_await reader_->wait();
    co_return try_receive();
  }
  std::optional<T> try_receive() {
    if (queue_.empty()) return std::nullopt;
    std::optional<T> value(std::move(queue_.front()));
    queue_.pop_front();
    writable_.notify_one();
    return value;
  }
  // For a reader with several sources: all of them wake the one Wakeup, and it takes with try_receive.
  // Unlike a race between them, this loses nothing and cancels nothing.
  void wakes(Wakeup& reader) { reader_ = &reader; }

  void close() {
    closed_ = true;
    reader_->notify_all();
    writable_.notify_all();
  }
  bool closed() const { return closed_; }
  std::size_t size() const { return queue_.size(); }

 private:
  std::size_t capacity_;
  std::deque<T> queue_;
  bool closed_ = false;
  Wakeup readable_, writable_;
  Wakeup* reader_ = &readable_;
};

// A bounded queue into the loop from foreign threads (library callbacks, decoders). The sending side
// never waits. Held by shared_ptr: a foreign thread may outlive the reader and its loop, provided that
// the reader closes the inbox.
template <class T>
class Inbox : public std::enable_shared_from_this<Inbox<T>> {
 public:
  enum class Offer { taken, full, closed };

  Inbox(asio::any_io_executor executor, std::size_t capacity)
      : executor_(executor), capacity_(capacity), readable_(std::in_place, std::move(executor)) {}

  Offer offer(T value) {
    {
      std::lock_guard lock(mutex_);
      if (closed_) return Offer::closed;
      if (queue_.size() >= capacity_) return Offer::full;
      queue_.push_back(std::move(value));
      // Under the lock: once the queue is closed, nothing reaches for the loop any more.
      asio::post(executor_, [self = this->shared_from_this()] {
        if (self->readable_) self->readable_->notify_one();
      });
    }
    return Offer::taken;
  }

  // Loop thread. Empty when closed and drained.
  Task<std::optional<T>> receive() {
    for (;;) {
      {
        std::lock_guard lock(mutex_);
        if (!queue_.empty()) {
          std::optional<T> value(std::move(queue_.front()));
          queue_.pop_front();
          co_return value;
        }
        if (closed_) co_return std::nullopt;
      }
      co_await readable_->wait();
    }
  }
  // Loop thread.
  void close() {
    {
      std::lock_guard lock(mutex_);
      closed_ = true;
    }
    readable_.reset();  // wakes the reader, and leaves nothing of the loop to the other threads
  }

 private:
  asio::any_io_executor executor_;
  std::size_t capacity_;
  std::mutex mutex_;
  std::deque<T> queue_;
  bool closed_ = false;
  std::optional<Wakeup> readable_;  // loop thread; until closed
};

// First come, first served: keeps state whole across awaits. The guard unlocks at the end of its life.
class Mutex {
 public:
  class Guard {
   public:
    Guard() = default;
    explicit Guard(Mutex& mutex) : mutex_(&mutex) {}
    Guard(Guard&& other) noexcept : mutex_(std::exchange(other.mutex_, nullptr)) {}
    Guard& operator=(Guard&& other) noexcept {
      std::swap(mutex_, other.mutex_);
      return *this;
    }
    ~Guard() { unlock(); }
    void unlock() {
      if (mutex_) std::exchange(mutex_, nullptr)->release();
    }

   private:
    Mutex* mutex_ = nullptr;
  };

  explicit Mutex(asio::any_io_executor executor) : executor_(std::move(executor)) {}
  Mutex(const Mutex&) = delete;
  Task<Guard> lock();

 private:
  struct Waiter {
    Wakeup wakeup;
    bool granted = false;
  };
  void release();

  asio::any_io_executor executor_;
  bool locked_ = false;
  std::list<Waiter*> waiters_;
};

// The process's small pool for work that blocks: files, outside libraries.
asio::thread_pool& blocking_pool();

// Held by the pool's threads as long as they deal with a loop's task. The loop's destructor waits for
// the last one: until then their functions use what the waiting tasks own.
using PoolWork = std::shared_ptr<const void>;
PoolWork begin_pool_work(const asio::any_io_executor& executor);

// Runs the function on the pool and resumes with its result. A cancelled caller still waits for
// the function's end, so what it captured by reference stays alive.
template <class F>
auto blocking(F function) -> Task<std::invoke_result_t<F&>> {
  using Result = std::invoke_result_t<F&>;
  constexpr bool is_void = std::is_void_v<Result>;
  std::optional<std::conditional_t<is_void, std::monostate, Result>> result;
  std::exception_ptr failure;
  auto initiate = [&](auto handler) {
    const asio::any_io_executor loop = asio::get_associated_executor(handler);
    auto executor = asio::prefer(loop, asio::execution::outstanding_work.tracked);
    auto work = begin_pool_work(loop);
    asio::post(blocking_pool(),
               [&, work = std::move(work), executor = std::move(executor), handler = std::move(handler)]() mutable {
                 try {
                   if constexpr (is_void) {
                     function();
                     result.emplace();
                   } else {
                     result.emplace(function());
                   }
                 } catch (...) {
                   failure = std::current_exception();
                 }
                 // The task may end, and the loop with it, before this thread has left: the work is given back last.
                 const PoolWork until_done = std::move(work);
                 const auto resume_on = std::move(executor);
                 asio::post(resume_on, std::move(handler));
               });
  };
  co_await asio::async_initiate<const asio::use_awaitable_t<>, void()>(initiate, asio::use_awaitable);
  if (failure) std::rethrow_exception(failure);
  if constexpr (!is_void) co_return std::move(*result);
}

}  // namespace audio_common
