#include "http/connection.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <fmt/format.h>
#include <poll.h>

#include "base/at_end.h"
#include "http/beast_websocket.h"
#include "http/date.h"
#include "http/http2_session.h"
#include "json/utf8.h"

namespace http {

namespace {

namespace asio = audio_common::asio;
namespace beast = boost::beast;
using audio_common::Clock;
using Parser = beast::http::request_parser<beast::http::buffer_body>;

constexpr auto awaited = asio::as_tuple(asio::use_awaitable);
constexpr std::size_t first_read = 1024;

std::string_view view(beast::string_view text) { return {text.data(), text.size()}; }

// The client sent something else than a request, as opposed to nothing more.
bool is_malformed(const boost::system::error_code& fault) {
  using beast::http::error;
  return fault.category() == make_error_code(error::end_of_stream).category() && fault != error::end_of_stream &&
         fault != error::partial_message;
}

// The status for what can't be answered, or 0.
unsigned refused_with(const boost::system::error_code& fault, const Parser& parser) {
  if (fault) return fault == beast::http::error::header_limit ? 431 : 400;
  const auto& head = parser.get();
  // Pieces of the target are stored, and what is no text would make the whole store unreadable.
  if (!json::is_utf8(view(head.target()))) return 400;
  // The end of any other body is unknown, and the rest of it would be the next request.
  const auto coding = head.find(beast::http::field::transfer_encoding);
  if (coding != head.end() && !beast::iequals(coding->value(), "chunked")) return 400;
  return std::distance(head.begin(), head.end()) > most_fields ? 431 : 0;
}

Request request_of(const Parser& parser, Body& body, Caller& caller) {
  const auto& head = parser.get();
  Request request{.method = std::string(view(head.method_string())), .body = body, .caller = caller};
  set_target(request, view(head.target()));
  for (const auto& field : head)
    request.headers.add(std::string(view(field.name_string())), std::string(view(field.value())));
  return request;
}

std::string head_text(const Response& response, bool is_last, std::optional<std::uint64_t> length, Clock::Wall now) {
  std::string text = fmt::format("HTTP/1.1 {}\r\n", status_text(response.status));
  for (const auto& [name, value] : response.headers)
    if (is_field(name) && is_field(value)) text.append(name).append(": ").append(value).append("\r\n");
  if (length) text += fmt::format("content-length: {}\r\n", *length);
  text += fmt::format("connection: {}\r\ndate: {}\r\n\r\n", is_last ? "close" : "keep-alive",
                      date_text(std::chrono::floor<std::chrono::seconds>(now)));
  return text;
}

}  // namespace

class Connection::IncomingBody final : public Body {
 public:
  IncomingBody(Connection& connection, beast::flat_buffer& buffer, Parser& parser)
      : Body(&connection),
        connection_(connection),
        buffer_(buffer),
        parser_(parser),
        is_asked_for_(!beast::iequals(parser.get()[beast::http::field::expect], "100-continue")) {
    if (const auto length = parser.content_length()) announced_ = left_ = *length;
  }

  bool is_broken() const { return fault_.has_value(); }
  bool is_read() const { return announced_ ? left_ == 0 : parser_.is_done(); }
  std::optional<std::uint64_t> announced_length() const override { return announced_; }

  Task<std::expected<std::size_t, std::string>> read_some(std::span<char> to) override {
    // Asio reports the end of a connection once; a second read would wait for ever.
    if (fault_) co_return std::unexpected(*fault_);
    if (is_read()) co_return 0;
    if (!std::exchange(is_asked_for_, true)) co_await connection_.write("HTTP/1.1 100 Continue\r\n\r\n", {});
    const Waiting waiting(connection_.reading_);
    Outcome outcome;
    if (announced_)
      outcome = co_await read_plain(to.first(std::min<std::uint64_t>(to.size(), left_)));
    else
      outcome = co_await read_chunked(to);
    const auto& [fault, size] = outcome;
    connection_.reading_.moved(size);
    if (!fault) co_return size;
    fault_ = fault.message();
    co_return std::unexpected(*fault_);
  }

 private:
  using Outcome = std::pair<boost::system::error_code, std::size_t>;

  // Straight from the socket: uploads are large.
  Task<Outcome> read_plain(std::span<char> to) {
    boost::system::error_code fault;
    std::size_t size = asio::buffer_copy(asio::buffer(to.data(), to.size()), buffer_.data());
    buffer_.consume(size);
    if (size == 0)
      std::tie(fault, size) = co_await connection_.socket_.async_read_some(asio::buffer(to.data(), to.size()), awaited);
    left_ -= size;
    co_return Outcome(fault, size);
  }

  Task<Outcome> read_chunked(std::span<char> to) {
    auto& body = parser_.get().body();
    while (!parser_.is_done()) {
      body.data = to.data();
      body.size = to.size();
      const auto [fault, count] = co_await beast::http::async_read_some(connection_.socket_, buffer_, parser_, awaited);
      if (fault && fault != beast::http::error::need_buffer) co_return Outcome(fault, 0);
      if (const std::size_t read = to.size() - body.size) co_return Outcome({}, read);
    }
    parser_.get().clear();  // of what came behind the body
    co_return Outcome();
  }

  Connection& connection_;
  beast::flat_buffer& buffer_;
  Parser& parser_;
  std::optional<std::uint64_t> announced_;  // empty: chunked, or no body
  std::uint64_t left_ = 0;
  bool is_asked_for_;
  std::optional<std::string> fault_;
};

Task<> Connection::run() {
  beast::flat_buffer buffer(head_limit);
  const auto received = [&buffer] {
    return std::string_view(static_cast<const char*>(buffer.data().data()), buffer.size());
  };
  while (buffer.size() < http2_preface.size() && http2_preface.starts_with(received())) {
    const Waiting waiting(reading_);
    const auto [fault, count] = co_await socket_.async_read_some(buffer.prepare(first_read), awaited);
    if (fault) co_return;
    buffer.commit(count);
  }
  if (received().starts_with(http2_preface)) co_return co_await run_http2(received());

  for (;;) {
    Parser parser;
    parser.header_limit(head_limit);
    parser.body_limit(boost::none);
    reading_.restart();
    writing_.restart();
    {
      const Waiting waiting(reading_);
      const auto [fault, count] = co_await beast::http::async_read_header(socket_, buffer, parser, awaited);
      if (fault && !is_malformed(fault)) co_return;
      if (const unsigned status = refused_with(fault, parser)) {
        parser.get().clear();  // small fields take many times their text
        const std::string text = head_text(empty_response(status), true, 0, clock_.wall());
        co_await write(text, {});
        co_return co_await read_until_closed();
      }
    }
    is_answering_ = true;
    IncomingBody body(*this, buffer, parser);
    Request request = request_of(parser, body, *this);
    parser.get().clear();
    Response response = co_await answer(routes_, request);
    if (response.upgraded && budget.websockets < most_websockets)
      co_return co_await run_websocket(request, response.upgraded);
    if (response.upgraded) response = empty_response(503);

    const bool is_read = body.is_read();
    const bool is_last = !is_read || !parser.keep_alive() || is_finishing_;
    const bool is_sent = co_await send(request, std::move(response), is_last);
    is_answering_ = false;
    if (!is_sent || body.is_broken()) co_return;
    if (!is_read) co_return co_await read_until_closed();
    if (is_last || is_finishing_) co_return;
  }
}

Task<> Connection::run_http2(std::string_view received) {
  Http2Session session(watched_, writing_, routes_, *this, clock_);
  http2_ = &session;
  const base::AtEnd forget([this] { http2_ = nullptr; });
  co_await session.run(received);
}

std::optional<Clock::Steady> Connection::waiting_since() const {
  reader_.look();
  if (http2_) return http2_->waiting_since();
  if (reader_.has_read_all()) writing_.restart();  // the server's turn, which may be busy with others
  const auto reading = reading_.since(), writing = writing_.since();
  return reading && writing ? std::min(reading, writing) : std::max(reading, writing);
}

bool Connection::has_left() const {
  // Only a UNIX socket tells a client that has gone from one that has nothing more to send.
  boost::system::error_code ignored;
  const bool is_unix = socket_.local_endpoint(ignored).protocol().family() == AF_UNIX;
  pollfd state{.fd = const_cast<Socket&>(socket_).native_handle(), .events = short(is_unix ? 0 : POLLRDHUP)};
  return ::poll(&state, 1, 0) > 0;
}

Task<> Connection::left() {
  co_await socket_.async_wait(Socket::wait_read, awaited);
  // What made it readable may be the next request, which stays where it is.
  if (!has_left()) co_await socket_.async_wait(Socket::wait_error, awaited);
}

void Connection::finish() {
  if (http2_) return http2_->finish();
  is_finishing_ = true;
  if (!is_answering_) close();
}

// Whoever reads or writes sees the end of the connection; the descriptor stays until they are done.
void Connection::close() {
  boost::system::error_code ignored;
  socket_.shutdown(Socket::shutdown_both, ignored);
}

Task<bool> Connection::write(std::string_view head, std::string_view body) {
  const std::array<asio::const_buffer, 2> both{asio::buffer(head), asio::buffer(body)};
  const Waiting waiting(writing_);
  const auto [fault, count] = co_await asio::async_write(watched_, both, awaited);
  co_return !fault;
}

Task<bool> Connection::write_file(const FilePart& part) {
  std::vector<char> buffer(std::min<std::uint64_t>(part.size, piece_size));
  for (std::uint64_t sent = 0; sent < part.size;) {
    const std::string_view step = co_await read_file_step(part, sent, buffer);
    // The length is announced: only an early end tells the client that something is missing.
    if (step.empty()) co_return false;
    const bool is_sent = co_await write(step, {});
    if (!is_sent) co_return false;
    sent += step.size();
  }
  co_return true;
}

Task<bool> Connection::send(const Request& request, Response response, bool is_last) {
  const auto* part = std::get_if<FilePart>(&response.body);
  const std::string_view text = part ? std::string_view() : std::get<std::string>(response.body);
  const auto length = body_length(response);
  const std::string head = head_text(response, is_last, length, clock_.wall());
  const bool sends_body = length && request.method != "HEAD";
  const bool is_sent = co_await write(head, sends_body ? text : std::string_view());
  if (!is_sent || !part || !sends_body) co_return is_sent;
  co_return co_await write_file(*part);
}

Task<> Connection::run_websocket(const Request& request, const std::function<Task<>(WebSocket&)>& session) {
  is_answering_ = false;
  if (is_finishing_) co_return;
  ++budget.websockets;
  const base::AtEnd leave([this] { --budget.websockets; });
  const auto socket = co_await accept_websocket(watched_, request, *this, reading_, writing_);
  if (socket) co_await session(*socket);
}

// A client that still sends would lose the reply if the connection were closed under it.
Task<> Connection::read_until_closed() {
  boost::system::error_code ignored;
  socket_.shutdown(Socket::shutdown_send, ignored);
  is_answering_ = false;
  std::vector<char> dropped(head_limit);
  const Waiting waiting(reading_);
  for (;;) {
    const auto [fault, count] = co_await socket_.async_read_some(asio::buffer(dropped), awaited);
    if (fault) co_return;
    reading_.moved(count);
  }
}

}  // namespace http
