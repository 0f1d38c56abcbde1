#include "audio_common/race.h"

#include <boost/asio/associated_cancellation_slot.hpp>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <functional>

namespace audio_common {

namespace {

struct Field {
  std::list<asio::cancellation_signal> signals;
  std::size_t running;
  std::optional<std::size_t> first;
  std::exception_ptr failure;

  void cancel() {
    for (auto& signal : signals) signal.emit(asio::cancellation_type::terminal);
  }
};

}  // namespace

Task<std::size_t> race(std::vector<Task<>> tasks) {
  const auto executor = co_await asio::this_coro::executor;
  Field field{.running = tasks.size()};

  auto initiate = [&](auto handler) {
    auto slot = asio::get_associated_cancellation_slot(handler);
    if (slot.is_connected()) slot.assign([&field](asio::cancellation_type) { field.cancel(); });
    auto finish = std::make_shared<decltype(handler)>(std::move(handler));
    for (std::size_t place = 0; place < tasks.size(); ++place) {
      auto ended = [&field, executor, slot, finish, place](const std::exception_ptr& exception) mutable {
        if (!field.first) {
          field.first = place;
          field.failure = exception;
          field.cancel();
        }
        if (--field.running > 0) return;
        slot.clear();
        asio::post(executor, std::move(*finish));
      };
      auto& signal = field.signals.emplace_back();
      asio::co_spawn(executor, std::move(tasks[place]), asio::bind_cancellation_slot(signal.slot(), ended));
    }
    // One that ended while the others were still being started has not reached them all.
    if (field.first) field.cancel();
  };
  co_await asio::async_initiate<const asio::use_awaitable_t<>, void()>(initiate, asio::use_awaitable);
  if (field.failure) std::rethrow_exception(field.failure);
  co_return *field.first;
}

Task<> together(std::vector<Task<>> tasks) {
  if (tasks.empty()) co_return;
  std::size_t running = tasks.size();
  Wakeup never(co_await asio::this_coro::executor);
  const auto wait_for_the_last = [&](Task<> task) -> Task<> {
    co_await std::move(task);
    --running;
    while (running > 0) co_await never.wait();
  };
  for (auto& task : tasks) task = wait_for_the_last(std::move(task));
  co_await race(std::move(tasks));
}

Task<std::size_t> race(Task<> one, Task<> other) {
  std::vector<Task<>> both;
  both.push_back(std::move(one));
  both.push_back(std::move(other));
  return race(std::move(both));
}

}  // namespace audio_common
