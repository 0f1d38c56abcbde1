#include "http/json_rpc.h"

#include "audio_common/logging.h"

namespace http {

namespace {

namespace asio = audio_common::asio;
using namespace std::chrono_literals;

constexpr std::string_view log_target = "audio_common::websocket_json_rpc";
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

// The messages on their way to one client. Shared with the service, which may keep it longer than the session lasts.
class JsonRpcSession final : public Outgoing {
 public:
  JsonRpcSession(WebSocket& socket, audio_common::Clock& clock, const asio::any_io_executor& executor)
      : socket_(&socket), clock_(clock), quiet_since_(clock.steady()), work_(executor), room_(executor) {}

  using Outgoing::send;
  bool send(Pieces message) override {
    std::vector<Budget::Held> held;
    std::size_t size = 0;
    for (const Text& piece : message) {
      if (socket_) held.emplace_back(socket_->client, piece->size(), piece.get());
      size += piece->size();
    }
    if (!socket_) return false;  // before, or it was too much
    std::size_t& behind = is_answering ? socket_->client.asked : socket_->client.outdated;
    if (!texts_.empty()) behind += size;
    texts_.push_back({std::move(held), std::move(message), size, behind});
    work_.notify_one();
    return true;
  }

  Task<> wait_for_reader() {
    while (texts_.size() >= most_unread_texts) co_await room_.wait();
  }

  Task<> write_texts() {
    while (socket_) {
      if (!texts_.empty()) {
        Pieces message = std::move(texts_.front().message);
        for (std::size_t i = 0; i < message.size(); ++i) {
          co_await socket_->write_text(*message[i], i + 1 == message.size());
          quiet_since_ = clock_.steady();
          if (!socket_) co_return;
          texts_.front().held[i] = {};  // others may wait for it
          message[i].reset();
        }
        texts_.pop_front();
        if (!texts_.empty()) texts_.front().behind -= texts_.front().size;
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

  bool is_answering = false;  // a request of the client's

  void end() {
    socket_ = nullptr;
    texts_.clear();
    work_.notify_all();
    room_.notify_all();
  }

 private:
  struct Unread {
    std::vector<Budget::Held> held;
    Pieces message;
    std::size_t size;
    std::size_t& behind;  // where the client counts it, unless it is the first
  };

  WebSocket* socket_;  // null when the session has ended
  audio_common::Clock& clock_;
  audio_common::Clock::Steady quiet_since_;
  std::deque<Unread> texts_;  // the first one is being written
  bool is_ping_due_ = false;
  audio_common::Wakeup work_, room_;
};

using Messages = audio_common::Channel<WebSocket::Message>;

// Goes on while a request is carried out, since that also answers the client's pings.
Task<> read_messages(WebSocket& socket, Messages& messages) {
  while (auto message = co_await socket.read()) co_await messages.send(std::move(*message));
  messages.close();
}

Task<> answer_requests(Messages& messages, Budget::Client& client, JsonRpcService& service, std::uint32_t client_number,
                       const std::shared_ptr<JsonRpcSession>& session) {
  while (auto message = co_await messages.receive()) {
    if (!message->is_text) {
      audio_common::log::warn(log_target, "Received unsupported websocket message. Ignoring.");
      continue;
    }
    co_await session->wait_for_reader();
    const auto turn = co_await service.turn();
    message->held = {};
    message->held = Budget::Held(client, json_growth * message->data.size());
    auto request = read_sent<JsonRpc>(message->data);
    if (!request) {
      session->send(malformed_reply(message->data, request.error()));
      continue;
    }
    const std::uint32_t id = request->id;
    session->is_answering = true;
    auto result = co_await service.on_request(client_number, session, std::move(*request));
    std::string text = result ? reply_text("result", std::move(*result), id)
                              : reply_text("error", audio_common::json_rpc_error(result.error()), id);
    session->send(std::move(text));
    session->is_answering = false;
  }
}

}  // namespace

Task<> serve_jsonrpc_websocket(WebSocket& socket, JsonRpcService& service, audio_common::Clock& clock) {
  const auto executor = co_await asio::this_coro::executor;
  auto turn = co_await socket.client.budget.wait_for_memory();  // for the whole state, which he gets first
  const auto session = std::make_shared<JsonRpcSession>(socket, clock, executor);
  socket.client.drop_texts = [session] { session->end(); };
  Messages messages(executor, most_waiting_messages);
  audio_common::Tasks tasks(executor);
  tasks.spawn(read_messages(socket, messages));
  tasks.spawn(session->write_texts());
  tasks.spawn(session->ask_for_pings());

  // A cancelled session still signs off, and what it started has ended before it does.
  std::exception_ptr cancelled;
  co_await asio::this_coro::reset_cancellation_state(asio::disable_cancellation());
  const std::uint32_t client_number = co_await service.on_connected(session);
  turn.unlock();
  co_await asio::this_coro::reset_cancellation_state(asio::enable_terminal_cancellation());
  try {
    co_await answer_requests(messages, socket.client, service, client_number, session);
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
