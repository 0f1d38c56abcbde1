// What the tests of this folder share.
#pragma once

#include <boost/asio/io_context.hpp>
#include <gtest/gtest.h>

#include "audio_common/task.h"
#include "audio_common/tests/manual_clock.h"
#include "base/tests/support.h"

namespace audio_common {

// As in the store, the pool's threads end before the libraries that they used: those keep notes for each thread.
struct JoinsPool : testing::Environment {
  void TearDown() override { blocking_pool().join(); }
};
inline testing::Environment* const joins_pool = testing::AddGlobalTestEnvironment(new JoinsPool);

using base::in_child, base::Outcome, base::read_text, base::TemporaryDirectory, base::write_text;

// Runs the task until it ends, for two minutes at most: a busy machine or disk may need many times the usual.
inline void run(asio::io_context& io, Task<> task) {
  bool ended = false;
  asio::co_spawn(io, std::move(task), [&](const std::exception_ptr& exception) {
    ended = true;
    if (exception) std::rethrow_exception(exception);
  });
  io.restart();
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(2);
  while (!ended && std::chrono::steady_clock::now() < end) io.run_one_until(end);
  ASSERT_TRUE(ended) << "the task hangs";
}

}  // namespace audio_common
