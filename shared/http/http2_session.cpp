#include "http/http2_session.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/write.hpp>

#include "audio_common/race.h"

namespace http {

namespace {

namespace asio = audio_common::asio;

constexpr auto awaited = asio::as_tuple(asio::use_awaitable);
constexpr std::uint32_t most_streams = 128;
constexpr std::uint32_t stream_window = piece_size;  // so much of a body may wait for its handler
constexpr std::uint32_t connection_window = 1 << 20;
constexpr std::size_t socket_step = std::size_t{64} << 10;
constexpr std::size_t most_unsent_frames = 10'000;
constexpr std::size_t field_overhead = 32;  // as the protocol counts the size of a head
// A head beyond the limit is refused, but decoded to its end, and each of its bytes may stand for four kilobytes. A
// client that goes this far costs only time.
constexpr std::size_t decoded_head_limit = 4 * head_limit;

std::string_view view(const std::uint8_t* bytes, std::size_t size) {
  return {reinterpret_cast<const char*>(bytes), size};
}

bool is_request_head(const nghttp2_frame& frame) {
  return frame.hd.type == NGHTTP2_HEADERS && frame.headers.cat == NGHTTP2_HCAT_REQUEST;
}

bool ends_stream(const nghttp2_frame& frame) {
  return (frame.hd.type == NGHTTP2_HEADERS || frame.hd.type == NGHTTP2_DATA) &&
         (frame.hd.flags & NGHTTP2_FLAG_END_STREAM);
}

}  // namespace

struct Http2Session::Callbacks {
  static Http2Session& of(void* self) { return *static_cast<Http2Session*>(self); }

  static int head_begins(nghttp2_session*, const nghttp2_frame* frame, void* self) {
    of(self).head_size_ = 0;
    if (is_request_head(*frame)) of(self).on_head_begins(frame->hd.stream_id);
    return 0;
  }
  static int header(nghttp2_session*, const nghttp2_frame* frame, const std::uint8_t* name, std::size_t name_size,
                    const std::uint8_t* value, std::size_t value_size, std::uint8_t, void* self) {
    std::size_t& head_size = of(self).head_size_;
    head_size += name_size + value_size + field_overhead;
    if (head_size > decoded_head_limit) return NGHTTP2_ERR_CALLBACK_FAILURE;
    Http2Stream* stream = of(self).stream(frame->hd.stream_id);
    if (!stream || !is_request_head(*frame)) return 0;
    if (head_size > head_limit)
      stream->on_large_head();
    else
      stream->on_header(view(name, name_size), view(value, value_size));
    return 0;
  }
  static int frame_received(nghttp2_session*, const nghttp2_frame* frame, void* self) {
    of(self).on_frame(*frame);
    return 0;
  }
  static int data(nghttp2_session*, std::uint8_t, std::int32_t id, const std::uint8_t* bytes, std::size_t size,
                  void* self) {
    of(self).on_data(id, view(bytes, size));
    return 0;
  }
  static int frame_sent(nghttp2_session*, const nghttp2_frame* frame, void* self) {
    Http2Stream* stream = of(self).stream(frame->hd.stream_id);
    if (stream && ends_stream(*frame)) stream->on_reply_sent();
    return 0;
  }
  static int closed(nghttp2_session*, std::int32_t id, std::uint32_t, void* self) {
    of(self).on_closed(id);
    return 0;
  }

  static Handle new_session(Http2Session& self) {
    base::Owned<nghttp2_session_callbacks, nghttp2_session_callbacks_del> callbacks;
    base::Owned<nghttp2_option, nghttp2_option_del> options;
    nghttp2_session_callbacks_new(base::out(callbacks));
    nghttp2_option_new(base::out(options));
    if (!callbacks || !options) throw std::bad_alloc();
    nghttp2_session_callbacks_set_on_begin_headers_callback(callbacks.get(), head_begins);
    nghttp2_session_callbacks_set_on_header_callback(callbacks.get(), header);
    nghttp2_session_callbacks_set_on_frame_recv_callback(callbacks.get(), frame_received);
    nghttp2_session_callbacks_set_on_data_chunk_recv_callback(callbacks.get(), data);
    nghttp2_session_callbacks_set_on_frame_send_callback(callbacks.get(), frame_sent);
    nghttp2_session_callbacks_set_on_stream_close_callback(callbacks.get(), closed);
    nghttp2_option_set_no_auto_window_update(options.get(), 1);  // a body comes as fast as its handler reads it
    nghttp2_option_set_no_closed_streams(options.get(), 1);
    Handle session;
    nghttp2_session_server_new2(base::out(session), callbacks.get(), &self, options.get());
    if (!session) throw std::bad_alloc();
    return session;
  }
};

Http2Session::Http2Session(WatchedSocket& socket, Patience& moving, std::span<const Route> routes,
                           Budget::Client& client, audio_common::Clock& clock)
    : watched_(socket),
      socket_(socket.socket),
      moving_(moving),
      routes_(routes),
      client_(client),
      clock_(clock),
      output_(socket_.get_executor()),
      session_(Callbacks::new_session(*this)),
      handlers_(socket_.get_executor()),
      idle_since_(clock.steady()) {
  const nghttp2_settings_entry settings[] = {{NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS, most_streams},
                                             {NGHTTP2_SETTINGS_INITIAL_WINDOW_SIZE, stream_window},
                                             {NGHTTP2_SETTINGS_MAX_HEADER_LIST_SIZE, head_limit}};
  nghttp2_submit_settings(session_.get(), NGHTTP2_FLAG_NONE, settings, std::size(settings));
  nghttp2_session_set_local_window_size(session_.get(), NGHTTP2_FLAG_NONE, 0, connection_window);
}

Task<> Http2Session::run(std::string_view received) {
  const Waiting always(moving_);
  try {
    std::vector<Task<>> directions;
    directions.push_back(read(received));
    directions.push_back(write());
    co_await audio_common::race(std::move(directions));
    boost::system::error_code ignored;
    socket_.shutdown(Socket::shutdown_both, ignored);
    for (auto& [id, stream] : streams_) stream.on_closed();
    co_await handlers_.wait();
  } catch (const boost::system::system_error&) {
    // The server's patience has ended, and the handlers are cancelled in turn.
  }
  co_await asio::this_coro::reset_cancellation_state(asio::disable_cancellation());
  co_await handlers_.stop();
}

Task<> Http2Session::read(std::string_view received) {
  std::vector<char> buffer(socket_step);
  for (;;) {
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(received.data());
    if (nghttp2_session_mem_recv(session_.get(), bytes, received.size()) < 0) co_return;
    // A client that asks and asks and takes no answer.
    if (nghttp2_session_get_outbound_queue_size(session_.get()) > most_unsent_frames) co_return;
    for (const std::int32_t id : std::exchange(whole_heads_, {})) handlers_.spawn(serve(id));
    output_.notify_one();
    const auto [fault, size] = co_await socket_.async_read_some(asio::buffer(buffer), awaited);
    if (fault) co_return;
    received = {buffer.data(), size};
  }
}

Task<> Http2Session::write() {
  std::string frames;
  for (;;) {
    frames.clear();
    while (frames.size() < socket_step) {
      const std::uint8_t* bytes = nullptr;
      const ssize_t size = nghttp2_session_mem_send(session_.get(), &bytes);
      if (size < 0) co_return;
      if (size == 0) break;
      frames += view(bytes, size);
    }
    if (!frames.empty()) {
      const auto [fault, size] = co_await asio::async_write(watched_, asio::buffer(frames), awaited);
      if (fault) co_return;
    } else if (nghttp2_session_want_read(session_.get()) || nghttp2_session_want_write(session_.get())) {
      co_await output_.wait();
    } else {
      co_return;
    }
  }
}

Task<> Http2Session::serve(std::int32_t id) {
  Http2Stream* served = stream(id);
  if (!served) co_return;  // reset at once
  co_await served->serve(routes_);
  streams_.erase(id);
  idle_since_ = clock_.steady();
  if (is_finishing_ && streams_.empty()) finish();
}

Http2Stream* Http2Session::stream(std::int32_t id) {
  const auto found = streams_.find(id);
  return found == streams_.end() ? nullptr : &found->second;
}

void Http2Session::on_head_begins(std::int32_t id) {
  // A handler outlives a stream that its client has reset, and the library no longer counts that one.
  if (streams_.size() >= 2 * most_streams || client_.budget.is_used_up()) {
    nghttp2_submit_rst_stream(session_.get(), NGHTTP2_FLAG_NONE, id, NGHTTP2_REFUSED_STREAM);
    return;
  }
  streams_.try_emplace(id, client_, socket_.get_executor(), session_.get(), id, output_, clock_);
}

void Http2Session::on_frame(const nghttp2_frame& frame) {
  Http2Stream* addressed = stream(frame.hd.stream_id);
  if (!addressed) return;
  if (ends_stream(frame)) addressed->on_request_ended();
  if (!is_request_head(frame)) return;
  addressed->on_whole_head(2 * head_size_ + (ends_stream(frame) ? 0 : stream_window));
  whole_heads_.push_back(frame.hd.stream_id);
}

void Http2Session::on_data(std::int32_t id, std::string_view bytes) {
  moving_.moved(bytes.size());
  // At once, so that a handler which doesn't read holds up its own stream only.
  nghttp2_session_consume_connection(session_.get(), bytes.size());
  if (Http2Stream* addressed = stream(id)) return addressed->on_data(bytes);
  nghttp2_session_consume_stream(session_.get(), id, bytes.size());  // answered already
}

void Http2Session::on_closed(std::int32_t id) {
  Http2Stream* closed = stream(id);
  if (closed && closed->is_served()) return closed->on_closed();
  streams_.erase(id);
}

std::optional<audio_common::Clock::Steady> Http2Session::waiting_since() const {
  if (streams_.empty()) return idle_since_;
  std::optional<audio_common::Clock::Steady> earliest;
  for (const auto& [id, stream] : streams_) {
    const auto since = stream.waiting_since();
    if (since && (!earliest || *since < *earliest)) earliest = since;
  }
  return earliest ? std::max(earliest, moving_.since()) : earliest;
}

void Http2Session::finish() {
  is_finishing_ = true;
  if (streams_.empty()) {
    nghttp2_session_terminate_session(session_.get(), NGHTTP2_NO_ERROR);
  } else {
    const std::int32_t last = nghttp2_session_get_last_proc_stream_id(session_.get());
    nghttp2_submit_goaway(session_.get(), NGHTTP2_FLAG_NONE, last, NGHTTP2_NO_ERROR, nullptr, 0);
  }
  output_.notify_one();
}

}  // namespace http
