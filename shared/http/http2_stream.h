// One request of an HTTP/2 connection and its reply. Owned by the session, which tells it what the library reports;
// it lives until its reply has gone out or can't any more, and never ends under its handler.
#pragma once

#include <nghttp2/nghttp2.h>
#include <optional>
#include <span>
#include <string>

#include "http/route.h"
#include "http/serving.h"

namespace http {

class Http2Stream final : Body, Caller {
 public:
  // `output` is woken when the library has been given something to send.
  Http2Stream(Budget::Client& client, const audio_common::asio::any_io_executor& executor, nghttp2_session* session,
              std::int32_t id, audio_common::Wakeup& output, audio_common::Clock& clock);

  void on_header(std::string_view name, std::string_view value);
  void on_large_head() { head_fault_ = 431; }
  void on_whole_head(std::size_t cost) { head_ = Budget::Held(client_, cost); }  // with what may come unasked
  void on_data(std::string_view bytes);
  void on_request_ended();
  void on_reply_sent();
  void on_closed();

  // Once the head is whole.
  Task<> serve(std::span<const Route> routes);
  bool is_served() const { return is_served_; }
  std::optional<audio_common::Clock::Steady> waiting_since() const { return patience_.since(); }

 private:
  Task<std::expected<std::size_t, std::string>> read_some(std::span<char> to) override;
  std::optional<std::uint64_t> announced_length() const override;
  bool has_left() const override { return is_closed_; }
  Task<> left() override;

  Task<> send(Response response);
  void submit_head(const Response& response, bool sends_body);
  Task<> send_file(const FilePart& part);
  Task<> send_bytes(std::string_view bytes);
  ssize_t give_bytes(std::span<std::uint8_t> to, std::uint32_t& flags);
  void make_room(std::size_t bytes);

  Budget::Client& client_;
  nghttp2_session* const session_;
  const std::int32_t id_;
  audio_common::Wakeup& output_;
  audio_common::Clock& clock_;
  audio_common::Wakeup changed_;
  Patience patience_{clock_};
  std::optional<Waiting> waiting_for_head_{patience_};

  Request request_{.body = *this, .caller = *this};
  Budget::Held head_;
  unsigned head_fault_ = 0;  // the status that it gets without a route being asked
  std::string received_;     // of the body and not read yet; the stream's window bounds it
  bool waits_for_continue_ = false;

  std::string_view unsent_;  // of the reply's current step
  std::uint64_t reply_left_ = 0;

  bool is_served_ = false, is_request_ended_ = false, is_reply_sent_ = false, is_closed_ = false;
};

}  // namespace http
