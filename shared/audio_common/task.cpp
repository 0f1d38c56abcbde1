#include "audio_common/task.h"

#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/redirect_error.hpp>
#include <cassert>
#include <condition_variable>

#include "audio_common/logging.h"

namespace audio_common {

namespace {

[[noreturn]] void throw_cancelled() { throw boost::system::system_error(asio::error::operation_aborted); }

void end_on_fault(const std::exception_ptr& exception) {
  if (!exception) return;
  try {
    std::rethrow_exception(exception);
  } catch (const boost::system::system_error& e) {
    if (e.code() != asio::error::operation_aborted) fatal(e.what());
  } catch (const std::exception& e) {
    fatal(e.what());
  }
}

// Belongs to a loop; counts what the pool's threads do for it.
class PoolWorkService final : public asio::execution_context::service {
 public:
  inline static asio::execution_context::id id;

  explicit PoolWorkService(asio::execution_context& loop) : service(loop) {}
  PoolWork begin() {
    std::lock_guard lock(count_->mutex);
    ++count_->running;
    return PoolWork(count_.get(), [count = count_](const void*) {
      std::lock_guard lock(count->mutex);
      if (--count->running == 0) count->none_runs.notify_all();
    });
  }

 private:
  // Part of the loop's destructor, while what was posted to the loop still finds it.
  void shutdown() noexcept override {
    std::unique_lock lock(count_->mutex);
    count_->none_runs.wait(lock, [&] { return count_->running == 0; });
  }

  struct Count {
    std::mutex mutex;
    std::condition_variable none_runs;
    int running = 0;
  };
  std::shared_ptr<Count> count_ = std::make_shared<Count>();
};

}  // namespace

Task<> Wakeup::wait() {
  boost::system::error_code woken;
  co_await timer_.async_wait(asio::redirect_error(asio::use_awaitable, woken));
}

Task<> Wakeup::wait_until(asio::steady_timer::time_point time) {
  boost::system::error_code woken;
  timer_.expires_at(time);
  co_await timer_.async_wait(asio::redirect_error(asio::use_awaitable, woken));
  timer_.expires_at(asio::steady_timer::time_point::max());
}

Tasks::~Tasks() { assert(running_.empty()); }

void Tasks::spawn(Task<> task) {
  auto running = running_.emplace(running_.end());
  auto ended = [this, running](const std::exception_ptr& exception) {
    running_.erase(running);
    ended_.notify_all();
    end_on_fault(exception);
  };
  asio::co_spawn(executor_, std::move(task), asio::bind_cancellation_slot(running->cancel.slot(), ended));
}

Task<> Tasks::wait() {
  while (!running_.empty()) co_await ended_.wait();
}

void Tasks::cancel() {
  // A cancelled task may end at once and leave the list.
  for (auto running = running_.begin(); running != running_.end();) {
    auto& signal = (running++)->cancel;
    signal.emit(asio::cancellation_type::terminal);
  }
}

Task<> Tasks::stop() {
  cancel();
  co_await wait();
}

Task<Mutex::Guard> Mutex::lock() {
  if (!locked_) {
    locked_ = true;
    co_return Guard(*this);
  }
  Waiter waiter{Wakeup(executor_)};
  const auto place = waiters_.insert(waiters_.end(), &waiter);
  co_await waiter.wakeup.wait();
  if (!waiter.granted) {
    waiters_.erase(place);
    throw_cancelled();
  }
  co_return Guard(*this);
}

void Mutex::release() {
  if (waiters_.empty()) {
    locked_ = false;
    return;
  }
  Waiter* next = waiters_.front();
  waiters_.pop_front();
  next->granted = true;
  next->wakeup.notify_one();
}

PoolWork begin_pool_work(const asio::any_io_executor& executor) {
  return asio::use_service<PoolWorkService>(asio::query(executor, asio::execution::context)).begin();
}

asio::thread_pool& blocking_pool() {
  static asio::thread_pool pool(4);
  return pool;
}

}  // namespace audio_common
