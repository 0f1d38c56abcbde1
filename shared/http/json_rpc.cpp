#include "http/json_rpc.h"

#include "audio_common/logging.h"

namespace http {

namespace {

namespace asio = audio_common::asio;
using namespace std::chrono_literals;

constexpr std::string_view log_target = "audio_common::websocket_json_rpc";
constexpr std::size_t queue_limit = std::size_t{32} << 20;  // bytes of texts
constexpr auto ping_interval = 10s;

struct JsonRpcMalformedWithId {
  std::uint32_t id;
};
constexpr auto describe(json::As<JsonRpcMalformedWithId>) {
  return json::record("JsonRpcMalformedWithId", json::open, json::member("id", &JsonRpcMalformedWithId::id));
}

std::string reply_text(std::string key, json::Value outcome, json::Value id) {
  return json::pretty(json::Value(json::Object{{"jsonrpc", "2.0"}, {"id", id}, {std::move(key), std::move(outcome)}}));
}

std::string malformed_reply(const std::string& request, const json::Error& error) {
  const auto known = json::read<JsonRpcMalformedWithId>(std::string_view(request));
  json::Object outcome{{"code", -32700}, {"message", "Parse error"}, {"data", error.message()}};
  return reply_text("error", std::move(outcome), known ? json::Value(known->id) : json::Value());
}

// The texts on their way to one client. Shared with the service, which may keep it longer than the session lasts.
class JsonRpcSession final : public Outgoing {
 public:
  JsonRpcSession(WebSocket& socket, audio_common::Clock& clock, const asio::any_io_executor& executor)
      : socket_(&socket), clock_(clock), quiet_since_(clock.steady()), work_(executor), room_(executor) {}

  bool send(Text text) override {
    if (!socket_) return false;
    if (!has_room(text->size())) {
      audio_common::log::warn(log_target, "A client is too slow for its notifications. Closing the connection.");
      socket_->close();
      end();
      return false;
    }
    push(std::move(text));
    return true;
  }

  Task<> send_when_room(std::string text) {
    while (socket_ && !has_room(text.size())) co_await room_.wait();
    if (socket_) push(std::make_shared<const std::string>(std::move(text)));
  }

  Task<> write_texts() {
    while (socket_) {
      if (!texts_.empty()) {
        const Text text = texts_.front();
        co_await socket_->write_text(*text);
        quiet_since_ = clock_.steady();
        if (!socket_) co_return;
        texts_.pop_front();
        bytes_ -= text->size();
        room_.notify_all();
      } else if (std::exchange(is_ping_due_, false)) {
        co_await socket_->ping("asd");
      } else {
        co_await work_.wait();
      }
    }
  }

  Task<> ask_for_pings() {
    for (;;) {
      const auto due = quiet_since_ + ping_interval;
      co_await clock_.sleep_until(due);
      if (clock_.steady() < quiet_since_ + ping_interval) continue;
      quiet_since_ = clock_.steady();
      is_ping_due_ = true;
      work_.notify_one();
    }
  }

  void end() {
    socket_ = nullptr;
    texts_.clear();
    work_.notify_all();
    room_.notify_all();
  }

 private:
  // A text of any size fits when nothing else waits.
  bool has_room(std::size_t size) const { return texts_.empty() || bytes_ + size <= queue_limit; }
  void push(Text text) {
    bytes_ += text->size();
    texts_.push_back(std::move(text));
    work_.notify_one();
  }

  WebSocket* socket_;  // null when the session has ended
  audio_common::Clock& clock_;
  audio_common::Clock::Steady quiet_since_;
  std::deque<Text> texts_;  // the first one is being written
  std::size_t bytes_ = 0;
  bool is_ping_due_ = false;
  audio_common::Wakeup work_, room_;
};

Task<> answer_requests(WebSocket& socket, JsonRpcService& service, std::uint32_t client_number,
                       const std::shared_ptr<JsonRpcSession>& session) {
  while (const auto message = co_await socket.read()) {
    if (!message->is_text) {
      audio_common::log::warn(log_target, "Received unsupported websocket message. Ignoring.");
      continue;
    }
    auto request = json::read<JsonRpc>(std::string_view(message->data));
    if (!request) {
      co_await session->send_when_room(malformed_reply(message->data, request.error()));
      continue;
    }
    const std::uint32_t id = request->id;
    auto result = co_await service.on_request(client_number, session, std::move(*request));
    std::string text = result ? reply_text("result", std::move(*result), id)
                              : reply_text("error", audio_common::json_rpc_error(result.error()), id);
    co_await session->send_when_room(std::move(text));
  }
}

}  // namespace

Task<> serve_jsonrpc_websocket(WebSocket& socket, JsonRpcService& service, audio_common::Clock& clock) {
  const auto executor = co_await asio::this_coro::executor;
  const auto session = std::make_shared<JsonRpcSession>(socket, clock, executor);
  audio_common::Tasks tasks(executor);
  tasks.spawn(session->write_texts());
  tasks.spawn(session->ask_for_pings());

  // A cancelled session still signs off, and what it started has ended before it does.
  std::exception_ptr cancelled;
  co_await asio::this_coro::reset_cancellation_state(asio::disable_cancellation());
  const std::uint32_t client_number = co_await service.on_connected(session);
  co_await asio::this_coro::reset_cancellation_state(asio::enable_terminal_cancellation());
  try {
    co_await answer_requests(socket, service, client_number, session);
  } catch (const boost::system::system_error&) {
    cancelled = std::current_exception();
  }
  co_await asio::this_coro::reset_cancellation_state(asio::disable_cancellation());
  co_await service.on_closed(client_number);
  session->end();
  socket.close();
  co_await tasks.stop();
  if (cancelled) std::rethrow_exception(cancelled);
}

}  // namespace http
