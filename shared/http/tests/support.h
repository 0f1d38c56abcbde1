// A loop for tests, and the far side of a connection in its plainest form.
#pragma once

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/read_until.hpp>
#include <boost/asio/write.hpp>
#include <gtest/gtest.h>

#include "audio_common/clock.h"
#include "http/message.h"

namespace http::tests {

namespace asio = audio_common::asio;
using namespace std::chrono_literals;

class Loop {
 public:
  asio::any_io_executor executor() { return io_.get_executor(); }

  void run(Task<> task) {
    bool is_done = false;
    io_.restart();
    asio::co_spawn(io_, std::move(task), [&](const std::exception_ptr& fault) {
      is_done = true;
      if (fault) std::rethrow_exception(fault);
    });
    while (!is_done && io_.run_one() > 0) continue;
    ASSERT_TRUE(is_done) << "the task waits for something that can't come";
  }

 private:
  asio::io_context io_{1};
};

// A body that arrives in pieces of a given size.
class TextBody final : public Body {
 public:
  explicit TextBody(std::string text, std::size_t step = 1000) : text_(std::move(text)), step_(step) {}
  Task<std::expected<std::size_t, std::string>> read_some(std::span<char> to) override {
    const std::size_t size = std::min({step_, to.size(), text_.size() - position_});
    std::copy_n(text_.data() + position_, size, to.data());
    position_ += size;
    co_return size;
  }
  std::optional<std::uint64_t> announced_length() const override { return std::nullopt; }

 private:
  std::string text_;
  std::size_t step_;
  std::size_t position_ = 0;
};

// As the budget sees one; the test says whether the server waits for it.
struct FakeClient final : Budget::Client {
  using Client::Client;
  std::optional<Budget::Clock::Steady> waiting_since() const override { return since; }
  void close() override { is_closed = true; }
  void finish() override {}

  std::optional<Budget::Clock::Steady> since;
  bool is_closed = false;
};

// One end of a TCP connection.
class RawPeer {
 public:
  explicit RawPeer(const asio::any_io_executor& executor) : socket_(executor) {}

  Task<> accept(asio::ip::tcp::acceptor& acceptor) { co_await acceptor.async_accept(socket_, asio::use_awaitable); }
  Task<> connect(const std::string& address) {
    const std::size_t colon = address.rfind(':');
    const asio::ip::tcp::endpoint endpoint(asio::ip::make_address(address.substr(0, colon)),
                                           static_cast<std::uint16_t>(std::stoul(address.substr(colon + 1))));
    co_await socket_.async_connect(endpoint, asio::use_awaitable);
  }
  // What the other side doesn't take any more is lost.
  Task<> send(std::string bytes) {
    co_await asio::async_write(socket_, asio::buffer(bytes), asio::as_tuple(asio::use_awaitable));
  }
  Task<std::string> receive_until(std::string end) {
    const auto size = co_await asio::async_read_until(socket_, asio::dynamic_buffer(held_), end, asio::use_awaitable);
    std::string text = held_.substr(0, size);
    held_.erase(0, size);
    co_return text;
  }
  Task<std::string> receive_all() {
    co_await asio::async_read(socket_, asio::dynamic_buffer(held_), asio::as_tuple(asio::use_awaitable));
    co_return std::exchange(held_, {});
  }
  bool has_received() const { return socket_.available() > 0; }
  void end_sending() { socket_.shutdown(asio::ip::tcp::socket::shutdown_send); }

 private:
  asio::ip::tcp::socket socket_;
  std::string held_;
};

}  // namespace http::tests
