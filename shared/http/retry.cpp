#include "http/retry.h"

#include <algorithm>

namespace http {

audio_common::Task<bool> RetryLadder::wait() {
  if (next_ > longest_) co_return false;
  const std::chrono::seconds now = next_;
  next_ = now * 2;
  if (at_the_top_ == AtTheTop::stay) next_ = std::min(next_, longest_);
  co_await clock_.sleep(now);
  co_return true;
}

}  // namespace http
