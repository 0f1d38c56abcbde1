#include "audio_common/tests/manual_clock.h"
#include "http/json_rpc.h"
#include "support.h"

namespace http::tests {

namespace {

// The client's side of a session, driven by the test.
class FakeSocket final : public WebSocket {
 public:
  FakeSocket(FakeClient& client, const asio::any_io_executor& executor) : WebSocket(client), changed(executor) {}

  Task<std::optional<Message>> read() override {
    while (incoming.empty() && !is_closed) co_await changed.wait();
    if (incoming.empty()) co_return std::nullopt;
    Message message = std::move(incoming.front());
    incoming.pop_front();
    co_return message;
  }
  Task<bool> write_text(std::string_view text, bool is_last) override {
    while (takes_nothing && !is_closed) co_await changed.wait();
    message += text;
    if (is_last && !is_closed) received.push_back(std::exchange(message, {}));
    co_return !is_closed;
  }
  Task<bool> ping(std::string_view payload) override {
    received.push_back("ping " + std::string(payload));
    co_return true;
  }
  void close() override {
    is_closed = true;
    changed.notify_all();
  }
  void say(std::string text, bool is_text = true) {
    incoming.push_back({is_text, std::move(text), {}});
    changed.notify_all();
  }

  std::deque<Message> incoming;
  std::string message;  // its first pieces
  std::vector<std::string> received;
  bool takes_nothing = false, is_closed = false;
  audio_common::Wakeup changed;
};

// Answers "get" with the body, refuses everything else, and never ends "hang".
class FakeService final : public JsonRpcService {
 public:
  explicit FakeService(const asio::any_io_executor& executor) : never(executor) {}

  Task<std::uint32_t> on_connected(std::shared_ptr<Outgoing> client) override {
    clients.push_back(std::move(client));
    co_return 7;
  }
  Task<Result> on_request(std::uint32_t number, const std::shared_ptr<Outgoing>& client, JsonRpc request) override {
    EXPECT_EQ(number, 7u);
    while (request.method == "hang") co_await never.wait();
    client->send("changed");
    if (request.method == "get") co_return request.params.body;
    co_return std::unexpected(audio_common::unsupported_method_error(request.params.path, request.method));
  }
  Task<> on_closed(std::uint32_t number) override {
    EXPECT_EQ(number, 7u);
    ++closed;
    co_return;
  }

  std::vector<std::shared_ptr<Outgoing>> clients;
  int closed = 0;
  audio_common::Wakeup never;
};

class JsonRpcTest : public testing::Test {
 protected:
  JsonRpcTest() { tasks_.spawn(serve_jsonrpc_websocket(socket_, service_, clock_)); }
  ~JsonRpcTest() override {
    socket_.close();
    loop_.run(tasks_.wait());
    EXPECT_EQ(service_.closed, 1);
    EXPECT_FALSE(service_.clients.at(0)->send("late"));
  }

  // Until nothing more happens by itself.
  void settle() {
    const auto turns = [&]() -> Task<> {
      for (int turn = 0; turn < 50; ++turn) co_await asio::post(loop_.executor(), asio::use_awaitable);
    };
    loop_.run(turns());
  }
  std::vector<std::string> received() {
    settle();
    return std::exchange(socket_.received, {});
  }

  Loop loop_;
  audio_common::ManualClock clock_{loop_.executor(), {}};
  Budget budget_{loop_.executor(), clock_};
  FakeClient client_{budget_};
  FakeSocket socket_{client_, loop_.executor()};
  FakeService service_{loop_.executor()};
  audio_common::Tasks tasks_{loop_.executor()};
};

}  // namespace

TEST_F(JsonRpcTest, AnswersBehindWhatTheRequestChanged) {
  socket_.say(R"({"jsonrpc":"2.0","id":4294967295,"method":"get","params":{"path":"a","body":{"b":[1,null]}}})");
  socket_.say("bytes", false);
  socket_.say(R"([{"2.0":null},2,"get",["a"]])");
  socket_.say(R"({"jsonrpc":"2.0","id":3,"method":"put","params":{"path":"a"}})");
  const std::vector<std::string> wanted = {
      "changed",
      "{\n  \"id\": 4294967295,\n  \"jsonrpc\": \"2.0\",\n  \"result\": {\n    \"b\": [\n      1,\n      null\n    ]\n "
      " }\n}",
      "changed",
      "{\n  \"id\": 2,\n  \"jsonrpc\": \"2.0\",\n  \"result\": null\n}",
      "changed",
  };
  auto got = received();
  ASSERT_EQ(got.size(), 6u);
  const std::string refusal = got.back();
  got.pop_back();
  EXPECT_EQ(got, wanted);
  EXPECT_TRUE(refusal.starts_with("{\n  \"error\": {\n    \"code\": -32602,\n    \"errors\": [")) << refusal;
  EXPECT_TRUE(refusal.ends_with("\n    \"message\": \"Invalid params\"\n  },\n  \"id\": 3,\n  \"jsonrpc\": \"2.0\"\n}"))
      << refusal;
}

TEST_F(JsonRpcTest, MalformedRequestsKeepTheirIdWhereThereIsOne) {
  const std::pair<std::string, std::string> cases[] = {
      {"nonsense", "null"},
      {R"({"jsonrpc":"2.0","id":5,"method":"get","params":{"path":"a"},"more":1})", "5"},
      {R"({"jsonrpc":"2.0","id":4294967296,"method":"get","params":{"path":"a"}})", "null"},
      {R"({"jsonrpc":"2.0","id":-1,"method":"get","params":{"path":"a"}})", "null"},
      {R"({"jsonrpc":"1.0","id":6,"method":"get","params":{"path":"a"}})", "6"},
      {R"({"jsonrpc":"2.0","id":7,"method":"get","params":{}})", "7"},
      {R"({"jsonrpc":"2.0","id":8,"method":"get"})", "8"},
  };
  for (const auto& [request, id] : cases) {
    socket_.say(request);
    const auto got = received();
    ASSERT_EQ(got.size(), 1u) << request;
    EXPECT_TRUE(got[0].starts_with("{\n  \"error\": {\n    \"code\": -32700,\n    \"data\": \"")) << got[0];
    EXPECT_TRUE(
        got[0].ends_with("\"message\": \"Parse error\"\n  },\n  \"id\": " + id + ",\n  \"jsonrpc\": \"2.0\"\n}"))
        << got[0];
  }
}

TEST_F(JsonRpcTest, PingsAfterTenSecondsWithoutAText) {
  settle();
  clock_.advance(9s);
  const auto piece = std::make_shared<const std::string>("text");
  service_.clients[0]->send(Outgoing::Pieces{piece, piece});
  EXPECT_EQ(received(), std::vector<std::string>{"texttext"});
  clock_.advance(9s);
  EXPECT_EQ(received().size(), 0u);
  clock_.advance(1s);
  EXPECT_EQ(received(), std::vector<std::string>{"ping asd"});
  clock_.advance(10s);
  EXPECT_EQ(received(), std::vector<std::string>{"ping asd"});
}

// A client that asks and never reads costs no more than a hundred answers.
TEST_F(JsonRpcTest, TakesNoMoreRequestsFromWhoReadsNoAnswers) {
  socket_.takes_nothing = true;
  for (int i = 0; i < 1000; ++i) socket_.say("nonsense");
  settle();
  EXPECT_GT(socket_.incoming.size(), 800u);
  socket_.takes_nothing = false;
  socket_.changed.notify_all();
  std::size_t answers = 0;
  for (std::size_t more; (more = received().size()) > 0;) answers += more;
  EXPECT_EQ(answers, 1000u);
}

TEST_F(JsonRpcTest, WhatWaitsBehindTheFirstTextIsAskedForOrOutdated) {
  settle();
  socket_.takes_nothing = true;
  for (const char* const text : {"first", "told"}) service_.clients[0]->send(text);
  socket_.say(R"([{"2.0":null},1,"get",["a"]])");
  settle();
  EXPECT_EQ(client_.outdated, std::string("told").size());
  EXPECT_GT(client_.asked, std::string("changed").size());
  socket_.takes_nothing = false;
  socket_.changed.notify_all();
  EXPECT_EQ(received().size(), 4u);
  EXPECT_EQ(client_.outdated + client_.asked, 0u);
}

// One change may have many texts, before anybody could read the first.
TEST_F(JsonRpcTest, WhoGetsTooMuchAtOnceIsDisconnected) {
  settle();
  const std::string large(std::size_t{1} << 20, 'x');
  int sent = 0;
  while (sent < 100 && service_.clients[0]->send(large)) ++sent;
  EXPECT_EQ(sent, 63);
  EXPECT_TRUE(client_.is_closed);
  EXPECT_FALSE(budget_.is_used_up());
}

// Only who reads answers pings, and a call may take minutes.
TEST_F(JsonRpcTest, ReadsOnWhileARequestIsCarriedOut) {
  socket_.say(R"({"jsonrpc":"2.0","id":1,"method":"hang","params":{"path":"a"}})");
  socket_.say(R"({"jsonrpc":"2.0","id":2,"method":"get","params":{"path":"a"}})");
  settle();
  EXPECT_TRUE(socket_.incoming.empty());
  EXPECT_TRUE(received().empty());
  loop_.run(tasks_.stop());
}

TEST_F(JsonRpcTest, ACancelledSessionSignsOff) {
  socket_.say(R"({"jsonrpc":"2.0","id":1,"method":"hang","params":{"path":"a"}})");
  settle();
  loop_.run(tasks_.stop());
  EXPECT_EQ(service_.closed, 1);
}

}  // namespace http::tests
