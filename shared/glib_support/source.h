// Timers and other sources of a main loop that end with their owner: once a `Source` is destroyed or assigned to, its
// function is not called again. That holds on the loop's thread, also inside the function itself; another thread may
// make and drop one, but can meet a call that has begun.
//
//   exit_timer_ = after(60s, [this] { quit(); });
//   exit_timer_ = {};
#pragma once

#include <chrono>
#include <functional>
#include <glib.h>

#include "base/owned.h"

namespace glib_support {

class Source {
 public:
  Source() = default;
  // Takes a new source, and attaches it; no context is the default one.
  explicit Source(GSource* source, GMainContext* context = nullptr);

  // Whether it may still be called.
  explicit operator bool() const { return source_ && !g_source_is_destroyed(source_.get()); }

 private:
  static void end(GSource* source);
  base::Owned<GSource, end> source_;
};

using Function = std::move_only_function<void()>;

[[nodiscard]] Source after(std::chrono::milliseconds delay, Function function, GMainContext* context = nullptr);
[[nodiscard]] Source every(std::chrono::milliseconds period, Function function, GMainContext* context = nullptr);
// Once, in the loop's next round, at the priority of timers and descriptors.
[[nodiscard]] Source soon(Function function, GMainContext* context = nullptr);
[[nodiscard]] Source on_unix_signal(int number, Function function);
// Whenever the descriptor can be read, or has ended or failed.
[[nodiscard]] Source on_readable(int fd, Function function, GMainContext* context = nullptr);

}  // namespace glib_support
