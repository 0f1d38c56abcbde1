// A wait with a limit: a time, or something else that may happen first. Belongs to the loop's thread.
#pragma once

#include "audio_common/clock.h"
#include "audio_common/race.h"

namespace audio_common {

// The task's result; empty when it was cancelled at `limit`'s end. What it achieves at the last moment isn't dropped.
template <class T>
Task<std::optional<T>> before(Task<> limit, Task<T> task) {
  std::optional<T> result;
  const auto keep = [](Task<T> task, std::optional<T>& result) -> Task<> {
    T value = co_await std::move(task);
    result.emplace(std::move(value));
  };
  std::vector<Task<>> both;
  both.push_back(keep(std::move(task), result));
  both.push_back(std::move(limit));
  co_await race(std::move(both));
  co_return result;
}

template <class T>
Task<std::optional<T>> before(Clock& clock, Clock::Steady deadline, Task<T> task) {
  return before(clock.sleep_until(deadline), std::move(task));
}

}  // namespace audio_common
