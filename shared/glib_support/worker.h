// Blocking work on a named thread of its own, which reports back on the default main loop. Owned and called by the
// loop's thread. The destructor waits for the work, so its owner makes that end first; nothing is reported then.
//
//   worker_.start("backup", [this] { return write_archive(); }, [this](bool written) { ... });
#pragma once

#include <memory>
#include <optional>
#include <type_traits>

#include "glib_support/error.h"
#include "glib_support/source.h"

namespace glib_support {

class Worker {
 public:
  Worker() = default;
  Worker(const Worker&) = delete;
  ~Worker() { abandon(); }

  // Until it has reported. Only a worker that isn't busy may be started.
  bool busy() const { return thread_; }

  // `done` gets what `work` returned, when the thread has ended; it may start this worker again, or destroy it.
  template <class Work, class Done>
  Result<> start(const char* name, Work work, Done done) {
    using Outcome = std::invoke_result_t<Work&>;
    if constexpr (std::is_void_v<Outcome>) {
      return run(name, std::move(work), std::move(done));
    } else {
      const auto outcome = std::make_shared<std::optional<Outcome>>();
      return run(
          name, [outcome, work = std::move(work)]() mutable { outcome->emplace(work()); },
          [outcome, done = std::move(done)]() mutable { done(std::move(**outcome)); });
    }
  }

  // Waits for the work, and reports nothing.
  void abandon();

 private:
  Result<> run(const char* name, Function work, Function done);
  void* on_thread();

  Function work_, done_;
  GThread* thread_ = nullptr;
  Source report_;  // the thread's until it is joined
};

}  // namespace glib_support
