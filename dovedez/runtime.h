// What a personality runs on: one loop, its clock, and the tasks and objects that last for the rest of the process.
// All of this program belongs to the loop's thread.
//
// A task with several sources has them all wake one Wakeup, and on each pass takes one item from every source that has
// one: nothing is lost or cancelled, and no source starves another.
#pragma once

#include <chrono>
#include <memory>
#include <vector>

#include "audio_common/broadcast.h"
#include "audio_common/clock.h"
#include "audio_common/logging.h"
#include "audio_common/task.h"

namespace dovedez {

namespace asio = audio_common::asio;
namespace log = audio_common::log;
using audio_common::Broadcast;
using audio_common::Channel;
using audio_common::Clock;
using audio_common::Task;
using audio_common::Wakeup;
using namespace std::chrono_literals;

inline constexpr Clock::Steady never = Clock::Steady::max();

// Milliseconds from the command line, cut to a century so that a deadline can't overflow.
std::chrono::milliseconds saturated_milliseconds(std::uint64_t count);

// Ends the process at once, with the text on standard error and status 70. Nothing is wound down.
[[noreturn]] void stop(std::string_view text);
[[noreturn]] void stop(std::string_view text, std::string_view error);

class Runtime {
 public:
  Runtime(asio::any_io_executor executor, Clock& clock) : executor_(executor), clock_(clock), tasks_(executor) {}
  ~Runtime();  // await end_tasks() first

  const asio::any_io_executor& executor() const { return executor_; }
  Clock& clock() const { return clock_; }

  // The object outlives every task, so that handles on it are plain pointers.
  template <class T, class... Arguments>
  T& make(Arguments&&... arguments) {
    return keep(std::make_unique<T>(std::forward<Arguments>(arguments)...));
  }
  template <class T>
  T& keep(std::unique_ptr<T> object) {
    T& kept = *object;
    objects_.emplace_back(std::move(object));
    return kept;
  }

  void spawn(Task<> task);  // dropped once the tasks are being ended
  Task<> end_tasks();

 private:
  asio::any_io_executor executor_;
  Clock& clock_;
  audio_common::Tasks tasks_;
  bool ending_ = false;
  std::vector<std::shared_ptr<void>> objects_;
};

}  // namespace dovedez
