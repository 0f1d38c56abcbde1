// A serial line whose far end the test plays, on a clock that the test moves.
#pragma once

#include <boost/asio/io_context.hpp>
#include <gmock/gmock.h>
#include <sys/socket.h>

#include "audio_common/tests/manual_clock.h"
#include "dovedez/client/loader.h"
#include "dovedez/protocol/messages.h"

namespace dovedez {

class LineTest : public testing::Test {
 protected:
  LineTest() {
    int ends[2];
    ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends);
    far_end_ = base::FileDescriptor(ends[1]);
    link_ = &protocol::Link::start(runtime_, utils::SerialLink(base::FileDescriptor(ends[0])));
  }
  ~LineTest() override {
    asio::co_spawn(io_, runtime_.end_tasks(), [](const std::exception_ptr&) {});
    settle();
  }

  void settle() {
    io_.restart();
    while (io_.poll() > 0) {
    }
  }

  void pass(std::chrono::nanoseconds duration) {
    for (const Clock::Steady end = clock_.steady() + duration; clock_.steady() < end; settle())
      clock_.advance(std::min(clock_.next_due().value_or(end), end) - clock_.steady());
  }

  // The result appears when the task has ended.
  template <class T>
  std::optional<T>& begin(Task<T> task) {
    auto& result = runtime_.make<std::optional<T>>();
    runtime_.spawn([](Task<T> task, std::optional<T>& result) -> Task<> {
      T value = co_await std::move(task);
      result.emplace(std::move(value));
    }(std::move(task), result));
    settle();
    return result;
  }

  // What the host has sent since the last call.
  template <class Envelope>
  auto requests() {
    settle();
    std::string bytes(1 << 16, '\0');
    bytes.resize(std::max<ssize_t>(::read(far_end_.get(), bytes.data(), bytes.size()), 0));
    std::vector<std::remove_cvref_t<decltype(Envelope().request())>> found;
    while (const auto frame = protocol::next_frame(bytes)) {
      Envelope envelope;
      EXPECT_TRUE(envelope.ParseFromString(protocol::decode_frame(*frame).value()));
      found.push_back(envelope.request());
    }
    return found;
  }

  void write(std::string_view bytes) {
    ASSERT_EQ(::write(far_end_.get(), bytes.data(), bytes.size()), ssize_t(bytes.size()));
    settle();
  }
  void write_frame(std::string_view payload) {
    std::string frame;
    protocol::encode_frame(payload, frame);
    write(frame);
  }
  void write_broken_frame() { write("~abc~"); }

  asio::io_context io_;
  audio_common::ManualClock clock_{io_.get_executor(), {}};
  Runtime runtime_{io_.get_executor(), clock_};
  base::FileDescriptor far_end_;
  protocol::Link* link_;
};

}  // namespace dovedez
