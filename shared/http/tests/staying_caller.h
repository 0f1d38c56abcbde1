// The caller of a request that comes over no connection: he never leaves.
#pragma once

#include "http/message.h"

namespace http {

class StayingCaller final : public Caller {
  bool has_left() const override { return false; }
  Task<> left() override {
    audio_common::Wakeup never(co_await audio_common::asio::this_coro::executor);
    for (;;) co_await never.wait();
  }
};
inline StayingCaller staying_caller;

}  // namespace http
