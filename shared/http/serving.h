// What the server's connections have in common, whichever version of HTTP they speak. For its own sources only.
#pragma once

#include <boost/asio/generic/stream_protocol.hpp>
#include <linux/sockios.h>
#include <optional>
#include <span>
#include <string_view>
#include <sys/ioctl.h>

#include "audio_common/clock.h"
#include "http/message.h"

namespace http {

using Socket = audio_common::asio::generic::stream_protocol::socket;

// How long the client has let the server wait, who owes the next bytes or takes none. Whoever lets them come one by one
// is as silent as one who sends nothing: only a good many count.
class Patience {
 public:
  using Clock = audio_common::Clock;

  explicit Patience(const Clock& clock) : clock_(clock) {}
  std::optional<Clock::Steady> since() const { return since_; }  // empty while the server has to act
  void moved(std::size_t bytes) {
    if ((moved_ += bytes) >= good_many) restart();
  }
  // Of what he was sent. A web server on the way takes megabytes ahead, and then nothing until a phone has got most of
  // them: who has taken much may be silent for as long as a phone needs for it.
  void took(std::size_t bytes) {
    moved(bytes);
    const std::chrono::microseconds phones_time(10 * bytes);
    if (since_) since_ = std::min(*since_ + phones_time, clock_.steady() + longest_advance);
  }
  void restart() {
    moved_ = 0;
    waited_ = {};
    if (since_) since_ = std::max(*since_, clock_.steady());
  }

 private:
  friend class Waiting;
  static constexpr std::size_t good_many = std::size_t{4} << 10;  // a phone sends it in 200 ms
  static constexpr std::chrono::seconds longest_advance{30};

  const Clock& clock_;
  std::optional<Clock::Steady> since_;
  Clock::Steady::duration waited_{};  // for what has moved
  std::size_t moved_ = 0;
};

// How far the client is with what he was sent. The system takes more only in large steps, between which a slow reader
// would look like one who takes nothing.
class Reader {
 public:
  Reader(Socket& socket, Patience& patience) : socket_(socket), patience_(patience) {}
  // Counts what he has read since.
  void look() {
    const std::size_t before = std::exchange(unread_, unread());
    if (unread_ < before) patience_.took(before - unread_);
  }
  void sent() { unread_ = unread(); }
  bool has_read_all() const { return unread_ == 0; }

 private:
  std::size_t unread() {
    int size = 0;
    return ::ioctl(socket_.native_handle(), SIOCOUTQ, &size) == 0 ? size : 0;
  }

  Socket& socket_;
  Patience& patience_;
  std::size_t unread_ = 0;
};

// The connection's socket for all that is written to it.
struct WatchedSocket {
  using executor_type = Socket::executor_type;
  executor_type get_executor() { return socket.get_executor(); }
  template <class Buffers, class Handler>
  void async_read_some(const Buffers& to, Handler&& handler) {
    socket.async_read_some(to, std::forward<Handler>(handler));
  }
  template <class Buffers, class Handler>
  void async_write_some(const Buffers& from, Handler&& handler) {
    const bool is_small = audio_common::asio::buffer_size(from) <= small_message;  // the usual reply: it goes at once
    if (!is_small) reader.look();
    socket.async_write_some(from, std::forward<Handler>(handler));
    if (!is_small) reader.sent();  // with what went, too
  }

  Socket& socket;
  Reader& reader;
};

// Marks the time in which the server waits for its client.
class Waiting {
 public:
  explicit Waiting(Patience& patience) : patience_(patience) {
    patience.since_ = patience.clock_.steady() - patience.waited_;
  }
  ~Waiting() { patience_.waited_ = patience_.clock_.steady() - *std::exchange(patience_.since_, std::nullopt); }

 private:
  Patience& patience_;
};

// Gives the request its path and query.
void set_target(Request& request, std::string_view target);

// What the reply announces, also to a HEAD request; empty for a status that has no body.
std::optional<std::uint64_t> body_length(const Response& response);

// The part's next bytes, read into the buffer on the pool. Empty when the file fails or ends early.
Task<std::string_view> read_file_step(const FilePart& part, std::uint64_t sent, std::span<char> buffer);

}  // namespace http
