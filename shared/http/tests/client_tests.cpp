#include <filesystem>
#include <sys/socket.h>
#include <sys/un.h>

#include "audio_common/tests/manual_clock.h"
#include "base/tests/support.h"
#include "http/client.h"
#include "http/retry.h"
#include "http/server.h"
#include "support.h"

namespace http::tests {

namespace {

struct Answer {
  unsigned status = 0;
  Headers headers;
  std::string body;
};

Task<std::expected<Answer, ClientError>> whole_answer(Client& client, Outbound request) {
  auto download = co_await client.open(std::move(request));
  if (!download) co_return std::unexpected(std::move(download.error()));
  auto body = co_await (*download)->read_all();
  if (!body) co_return std::unexpected(std::move(body.error()));
  co_return Answer{(*download)->status(), (*download)->headers(), std::move(*body)};
}

// A server that keeps what it is asked.
class ClientTest : public testing::Test {
 protected:
  ClientTest() {
    EXPECT_TRUE(server_.listen(Tcp{"127.0.0.1:0"}));
    url_ = "http://" + server_.tcp_address();
  }
  ~ClientTest() override { loop_.run(server_.stop()); }

  struct Asked {
    std::string method, target, body;
    Headers headers;
  };

  Task<Reply> keep(Request& request) {
    auto body = co_await request.body.read_all();
    asked_.push_back({request.method, request.path + "?" + request.query, body.value(), request.headers});
    if (request.path.starts_with("/redirect")) {
      Response response = empty_response(302);
      response.headers.add("location", request.query.empty() ? "/redirect" : request.query);
      co_return response;
    }
    co_return json_response("answer");
  }

  std::expected<Answer, ClientError> fetch(Outbound request) {
    std::expected<Answer, ClientError> result;
    const auto ask = [&]() -> Task<> { result = co_await whole_answer(client_, std::move(request)); };
    loop_.run(ask());
    return result;
  }

  Loop loop_;
  std::vector<Asked> asked_;
  Server server_{loop_.executor(), {{"GET POST PATCH DELETE", "**", [this](Request& r) { return keep(r); }}}};
  Client client_{loop_.executor()};
  std::string url_;
};

// Accepts one connection and says what the test wants.
class ScriptedServer {
 public:
  explicit ScriptedServer(Loop& loop)
      : acceptor_(loop.executor(), {asio::ip::address_v4::loopback(), 0}), peer(loop.executor()) {}
  std::string url() const { return "http://127.0.0.1:" + std::to_string(acceptor_.local_endpoint().port()) + "/"; }
  Task<> take_request() {
    co_await peer.accept(acceptor_);
    co_await peer.receive_until("\r\n\r\n");
  }

 private:
  asio::ip::tcp::acceptor acceptor_;

 public:
  RawPeer peer;
};

}  // namespace

TEST_F(ClientTest, OverUnixSocketsTheRequestGoesOutAsItIs) {
  const base::TemporaryDirectory directory;
  const std::string path = directory / "socket";
  const int listener = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  path.copy(address.sun_path, sizeof address.sun_path - 1);
  ASSERT_EQ(::bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  ASSERT_EQ(::listen(listener, 10), 0);
  ASSERT_TRUE(server_.listen(Unix{listener}));

  const std::string body(3'000'000, 'x');
  const auto answer = fetch({.method = "PATCH",
                             .url = "http://zuzov-idiz/a/../b//%7e?x={1}",
                             .unix_socket = path,
                             .headers = {{"Content-Type", "application/json"}},
                             .body = body});
  std::filesystem::remove(path);
  ASSERT_TRUE(answer) << answer.error().text;
  EXPECT_EQ(answer->body, "answer");
  const Asked& asked = asked_.at(0);
  EXPECT_EQ(asked.method + " " + asked.target, "PATCH /a/../b//%7e?x={1}");
  EXPECT_EQ(asked.body, body);
  std::string names;
  for (const auto& [name, value] : asked.headers) names += name + " ";
  EXPECT_EQ(names, "Host Content-Type Content-Length ");
  EXPECT_EQ(asked.headers.find("host"), "zuzov-idiz");

  for (const char* url : {"http://h/a b", "http://h/a\r\nx: y", "http:///a", "/a"})
    EXPECT_EQ(fetch({.url = url, .unix_socket = path}).error().kind, ClientError::Kind::invalid) << url;
  const auto nobody = fetch({.url = "http://h/", .unix_socket = path});
  EXPECT_EQ(nobody.error().kind, ClientError::Kind::transport);
  EXPECT_EQ(nobody.error().text, "No such file or directory");  // no word of the host, which isn't asked
}

TEST_F(ClientTest, CredentialsStayWithTheirHost) {
  Server other(loop_.executor(), {{"GET", "**", [this](Request& r) { return keep(r); }}});
  ASSERT_TRUE(other.listen(Tcp{"127.0.0.2:0"}));
  const std::string redirect = "/redirect?http://" + other.tcp_address() + "/there";

  EXPECT_TRUE(fetch({.url = url_ + redirect, .credentials = Credentials{"us:er", "pass"}}));
  EXPECT_TRUE(fetch({.url = "http://user:pass@" + server_.tcp_address() + redirect}));
  ASSERT_EQ(asked_.size(), 4u);
  EXPECT_EQ(asked_[0].headers.find("authorization"), "Basic dXM6ZXI6cGFzcw==");
  EXPECT_EQ(asked_[1].target, "/there?");
  EXPECT_EQ(asked_[1].headers.find("authorization"), std::nullopt);
  EXPECT_EQ(asked_[2].headers.find("authorization"), "Basic dXNlcjpwYXNz");
  EXPECT_EQ(asked_[3].headers.find("authorization"), std::nullopt);
  loop_.run(other.stop());
}

TEST_F(ClientTest, ProxiesGetTheRequestAndTheirOwnCredentials) {
  const Proxy proxy{server_.tcp_address(), Credentials{"proxy", "secret"}};
  EXPECT_TRUE(check_proxy(proxy));
  EXPECT_FALSE(check_proxy({"ftp://host", {}}));
  EXPECT_FALSE(check_proxy({"http://", {}}));

  const auto answer =
      fetch({.url = "http://radio.example/live", .credentials = Credentials{"user", "pass"}, .proxy = proxy});
  ASSERT_TRUE(answer) << answer.error().text;
  EXPECT_EQ(asked_.at(0).target, "/live?");
  EXPECT_EQ(asked_[0].headers.find("host"), "radio.example");
  EXPECT_EQ(asked_[0].headers.find("proxy-authorization"), "Basic cHJveHk6c2VjcmV0");
  EXPECT_EQ(asked_[0].headers.find("authorization"), "Basic dXNlcjpwYXNz");
}

TEST_F(ClientTest, FailuresAreTextsWithoutSecrets) {
  const asio::ip::tcp::socket bound(loop_.executor(), {asio::ip::address_v4::loopback(), 0});  // doesn't listen
  const std::vector<std::string> urls = {
      url_ + "/redirect?file:///etc/passwd",
      url_ + "/redirect",
      "ftp://user:secret@127.0.0.1/",
      fmt::format("http://user:secret@127.0.0.1:{}/", bound.local_endpoint().port()),
      "http://user:secret@127.0.0.1:secret/",
      "http://user:sec ret@",
  };
  for (const std::string& url : urls) {
    const auto answer = fetch({.url = url});
    ASSERT_FALSE(answer) << url;
    EXPECT_NE(answer.error().text, "");
    EXPECT_EQ(answer.error().text.find("secret"), std::string::npos) << answer.error().text;
  }
}

TEST_F(ClientTest, ASlowReaderHoldsTheSenderBack) {
  constexpr std::size_t total = 64 << 20;
  ScriptedServer station(loop_);
  std::size_t sent = 0;
  const auto send_all = [&]() -> Task<> {
    co_await station.take_request();
    co_await station.peer.send("ICY 200 OK\r\nicy-metaint: 16000\r\n\r\n");
    for (; sent < total; sent += 1 << 16) co_await station.peer.send(std::string(1 << 16, 'x'));
    station.peer.end_sending();
  };
  audio_common::Tasks tasks(loop_.executor());
  tasks.spawn(send_all());

  const auto listen = [&]() -> Task<> {
    Outbound request{.url = station.url()};
    const auto download = co_await client_.open(std::move(request));
    EXPECT_EQ((*download)->status(), 200u);
    EXPECT_EQ((*download)->headers().find("Icy-MetaInt"), "16000");
    for (int turn = 0; turn < 5000; ++turn) co_await asio::post(loop_.executor(), asio::use_awaitable);
    EXPECT_LT(sent, total / 2);
    std::size_t received = 0;
    for (;;) {
      const auto more = co_await (*download)->read();
      if (!more || more->empty()) break;
      received += more->size();
    }
    EXPECT_EQ(received, total);
    co_await tasks.wait();
  };
  loop_.run(listen());
}

TEST_F(ClientTest, WhoStopsWaitingEndsTheConnection) {
  ScriptedServer silent(loop_), broken(loop_);
  audio_common::Tasks tasks(loop_.executor());
  const auto ask = [&]() -> Task<> {
    Outbound request{.url = silent.url()};
    co_await whole_answer(client_, std::move(request));
  };
  const auto exchange = [&]() -> Task<> {
    tasks.spawn(ask());
    co_await silent.take_request();
    co_await tasks.stop();
    const std::string rest = co_await silent.peer.receive_all();
    EXPECT_EQ(rest, "");

    const auto answer = [&]() -> Task<> {
      co_await broken.take_request();
      co_await broken.peer.send("HTTP/1.1 200 OK\r\ncontent-length: 100\r\n\r\nhalf");
    };
    tasks.spawn(answer());
    Outbound request{.url = broken.url(), .total_limit = 200ms};
    const auto download = co_await client_.open(std::move(request));
    const auto half = co_await (*download)->read();
    EXPECT_EQ(half.value(), "half");
    const auto failure = co_await (*download)->read();
    EXPECT_FALSE(failure);
    co_await tasks.wait();
  };
  loop_.run(exchange());
}

TEST_F(ClientTest, GivesUpOnEndlessFieldsBehindTheBody) {
  ScriptedServer station(loop_);
  audio_common::Tasks tasks(loop_.executor());
  const auto answer = [&]() -> Task<> {
    co_await station.take_request();
    std::string fields;
    while (fields.size() < 1'000'000) fields += "x: y\r\n";
    co_await station.peer.send("HTTP/1.1 200 OK\r\ntransfer-encoding: chunked\r\n\r\n4\r\nbody\r\n0\r\n" + fields +
                               "\r\n");
  };
  tasks.spawn(answer());
  EXPECT_FALSE(fetch({.url = station.url()}));
  loop_.run(tasks.stop());
}

TEST(RetryLadder, ClimbsToItsTop) {
  Loop loop;
  audio_common::ManualClock clock(loop.executor(), {});
  const auto climb = [&](RetryLadder ladder, std::vector<int> wanted) -> Task<> {
    audio_common::Tasks tasks(loop.executor());
    std::vector<int> waits;
    bool goes_on = true;
    const auto step = [&]() -> Task<> { goes_on = co_await ladder.wait(); };
    while (waits.size() < wanted.size()) {
      const auto before = clock.steady();
      tasks.spawn(step());
      while (!tasks.empty()) {
        co_await asio::post(loop.executor(), asio::use_awaitable);
        if (!tasks.empty()) clock.advance(1s);
        co_await asio::post(loop.executor(), asio::use_awaitable);
      }
      waits.push_back(goes_on ? static_cast<int>((clock.steady() - before) / 1s) : -1);
    }
    EXPECT_EQ(waits, wanted);
  };
  loop.run(climb(RetryLadder(clock), {1, 2, 4, 8, 16, 32, 64, -1}));
  loop.run(climb(RetryLadder(clock, 60s, RetryLadder::AtTheTop::stay), {1, 2, 4, 8, 16, 32, 60, 60}));
}

}  // namespace http::tests
