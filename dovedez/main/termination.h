// SIGTERM as something to wait for. Until one of these exists the signal ends the process, wherever it is.
#pragma once

#include <boost/asio/signal_set.hpp>

#include "dovedez/runtime.h"

namespace dovedez::main {

class Termination {
 public:
  static Termination& watch(Runtime& runtime) { return runtime.make<Termination>(runtime.executor()); }

  explicit Termination(const asio::any_io_executor& executor) : wakeup_(executor), signals_(executor, SIGTERM) {
    signals_.async_wait([this](const boost::system::error_code& cancelled, int) {
      if (cancelled) return;
      requested_ = true;
      wakeup_.notify_one();
    });
  }

  bool requested() const { return requested_; }
  Wakeup& wakeup() { return wakeup_; }
  Task<> wait() {
    while (!requested_) co_await wakeup_.wait();
  }

 private:
  bool requested_ = false;
  Wakeup wakeup_;
  asio::signal_set signals_;
};

}  // namespace dovedez::main
