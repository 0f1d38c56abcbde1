#include "http/websocket.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/buffer.hpp>
#include <boost/beast/websocket.hpp>

#include "base/text.h"
#include "http/beast_websocket.h"

namespace http {

// Beast looks for both where the type is.
template <class Handler>
static void async_teardown(boost::beast::role_type role, WatchedSocket& stream, Handler&& handler) {
  boost::beast::websocket::async_teardown(role, stream.socket, std::forward<Handler>(handler));
}
static void beast_close_socket(WatchedSocket& stream) { boost::beast::close_socket(stream.socket); }

namespace {

namespace asio = audio_common::asio;
namespace websocket = boost::beast::websocket;

constexpr auto awaited = asio::as_tuple(asio::use_awaitable);

class BeastWebSocket final : public WebSocket {
 public:
  BeastWebSocket(const WatchedSocket& socket, Budget::Client& client, Patience& reading, Patience& writing)
      : WebSocket(client), stream_(socket), reading_(reading), writing_(writing) {
    stream_.read_message_max(whole_body_limit);
    stream_.auto_fragment(false);  // else a large text costs a write for every 4 KiB
    stream_.text(true);
  }

  Task<bool> accept(const Request& request) {
    // Beast's own reading of a request stops at 1.5 KB, and cookies alone can be longer.
    boost::beast::http::request<boost::beast::http::empty_body> head(boost::beast::http::verb::get, request.path, 11);
    for (const auto& [name, value] : request.headers) head.insert(name, value);
    const auto [fault] = co_await stream_.async_accept(head, awaited);
    co_return !fault;
  }

  Task<std::optional<Message>> read() override {
    Message message;
    auto buffer = asio::dynamic_buffer(message.data);
    reading_.restart();
    do {
      if (buffer.size() > small_message && !message.held) {
        const auto turn = co_await client.budget.wait_for_memory();
        // The limit, unless this is its last frame and tells the rest.
        const std::size_t rest = stream_.read_size_hint(whole_body_limit);
        message.held = Budget::Held(client, std::min(buffer.size() + rest, whole_body_limit));
      }
      std::optional<Waiting> waiting;
      if (buffer.size() > 0) waiting.emplace(reading_);  // he may be silent between two messages
      const auto [fault, count] = co_await stream_.async_read_some(buffer, piece_size, awaited);
      if (fault) co_return std::nullopt;
      reading_.moved(count);
    } while (!stream_.is_message_done());
    message.held = {};
    if (buffer.size() > small_message) message.held = Budget::Held(client, buffer.size());
    message.is_text = stream_.got_text();
    co_return message;
  }

  Task<bool> write_text(std::string_view text, bool is_last) override {
    const Waiting waiting(writing_);
    const auto [fault, count] = co_await stream_.async_write_some(is_last, asio::buffer(text), awaited);
    co_return !fault;
  }

  Task<bool> ping(std::string_view payload) override {
    const websocket::ping_data data(payload.data(), payload.size());
    const auto [fault] = co_await stream_.async_ping(data, awaited);
    co_return !fault;
  }

  void close() override {
    boost::system::error_code ignored;
    stream_.next_layer().socket.shutdown(Socket::shutdown_both, ignored);
  }

 private:
  websocket::stream<WatchedSocket> stream_;
  Patience &reading_, &writing_;
};

bool has_token(std::string_view list, std::string_view token) {
  while (!list.empty()) {
    if (base::equals_ignoring_case(base::trimmed(base::take_until(',', list)), token)) return true;
  }
  return false;
}

std::optional<Refusal> upgrade_refusal(const Request& request) {
  const auto connection = request.header("connection");
  if (!connection) return connection.error();
  if (!has_token(*connection, "upgrade")) return Refusal(Rejection::Kind::missing_upgrade);
  for (const auto& [name, wanted] : {std::pair("upgrade", "websocket"), std::pair("sec-websocket-version", "13")}) {
    const auto value = request.header(name);
    if (!value) return value.error();
    if (!base::equals_ignoring_case(*value, wanted)) return Refusal(Rejection::Kind::invalid_header, name);
  }
  const auto key = request.header("sec-websocket-key");
  if (!key) return key.error();
  return std::nullopt;
}

}  // namespace

Task<Reply> upgrade(Request& request, std::function<Task<>(WebSocket&)> session) {
  if (auto refusal = upgrade_refusal(request)) co_return std::unexpected(std::move(*refusal));
  Response response = empty_response(101);
  response.upgraded = std::move(session);
  co_return response;
}

Task<std::unique_ptr<WebSocket>> accept_websocket(const WatchedSocket& socket, const Request& request,
                                                  Budget::Client& client, Patience& reading, Patience& writing) {
  auto result = std::make_unique<BeastWebSocket>(socket, client, reading, writing);
  const bool is_open = co_await result->accept(request);
  if (!is_open) result.reset();
  co_return result;
}

}  // namespace http
