#include <filesystem>
#include <fstream>
#include <sys/resource.h>

#include "audio_common/tests/manual_clock.h"
#include "base/tests/support.h"
#include "http/date.h"
#include "http/file_reply.h"
#include "http/server.h"
#include "http/websocket.h"
#include "support.h"

namespace http::tests {

namespace {

Task<Reply> echo(Request& request) {
  auto text = co_await request.body.read_all(1000);
  if (!text) co_return std::unexpected(text.error());
  co_return json_response(*text);
}

Task<Reply> echo_what_is_left(Request& request) {
  co_await request.body.discard();
  co_return co_await echo(request);
}

Task<Reply> size_of_body(Request& request) {
  const auto text = co_await request.body.read_all();
  if (!text) co_return std::unexpected(text.error());
  co_return json_response(std::to_string(text->size()));
}

Task<Reply> ten_megabytes(Request&) { co_return json_response(std::string(10'000'000, 'x') + "end"); }

Task<Reply> use_megabytes(Request&) {
  const std::string much(3'000'000, 'x');
  co_return json_response(std::to_string(much.size()));
}

Task<Reply> refuse(Request&) { co_return std::unexpected(Refusal(Rejection::Kind::file_permission)); }

Task<> echo_texts(WebSocket& socket) {
  while (const auto message = co_await socket.read()) {
    const bool is_sent = co_await socket.write_text(message->data);
    if (!is_sent) co_return;
  }
}

class ServerTest : public testing::Test {
 protected:
  ServerTest() {
    EXPECT_TRUE(server_.listen(Tcp{"127.0.0.1:0"}));
    std::filesystem::create_directories(directory_ / "root/folder");
    write("root/song.mp3", "0123456789");
    write("root/folder/index.html", "index");
    write("secret", "secret");
  }
  ~ServerTest() override { loop_.run(server_.stop()); }

  void write(const std::string& name, std::string_view text) { std::ofstream(directory_ / name) << text; }

  Task<Reply> wait_seconds(Request& request) {
    const std::chrono::seconds time(std::stoi(std::string(request.parameters[0])));
    co_await clock_.sleep(time);
    co_return json_response("done");
  }
  Task<> turns() {
    for (int turn = 0; turn < 20; ++turn) co_await asio::post(loop_.executor(), asio::use_awaitable);
  }

  // Everything that the server says to these bytes, until it closes the connection.
  std::string talk(std::string bytes) {
    std::string said;
    const auto exchange = [&]() -> Task<> {
      RawPeer client(loop_.executor());
      co_await client.connect(server_.tcp_address());
      co_await client.send(bytes);
      client.end_sending();
      said = co_await client.receive_all();
    };
    loop_.run(exchange());
    return said;
  }

  Loop loop_;
  audio_common::ManualClock clock_{loop_.executor(), std::chrono::sys_days(std::chrono::January / 2 / 2025)};
  const base::TemporaryDirectory directory_;
  Server server_{loop_.executor(),
                 {
                     {"GET", "ws", [](Request& request) { return upgrade(request, echo_texts); }},
                     {"POST", "echo", echo},
                     {"POST", "left", echo_what_is_left},
                     {"POST", "refuse", refuse},
                     {"POST", "size", size_of_body},
                     {"GET", "large", ten_megabytes},
                     {"GET", "megabytes", use_megabytes},
                     {"GET", "slow/{}", [this](Request& request) { return wait_seconds(request); }},
                     {"GET HEAD", "**", [this](Request& r) { return static_file(r, directory_ / "root"); }},
                 },
                 clock_};
};

const std::string handshake =
    "GET /ws HTTP/1.1\r\nhost: h\r\nconnection: keep-alive, Upgrade\r\nupgrade: WebSocket\r\n"
    "sec-websocket-version: 13\r\nsec-websocket-key: dGhlIHNhbXBsZSBub25jZQ==\r\n"
    "cookie: a=" +
    std::string(5000, 'a') + "\r\n\r\n";

std::size_t count(std::string_view text, std::string_view part) {
  std::size_t found = 0;
  for (std::size_t at = text.find(part); at != std::string_view::npos; at = text.find(part, at + 1)) ++found;
  return found;
}

}  // namespace

TEST_F(ServerTest, AnswersRequestsOfOneConnectionInOrder) {
  const std::string said = talk(
      "POST /echo HTTP/1.1\r\ncontent-length: 3\r\n\r\none"
      "POST /echo HTTP/1.1\r\ntransfer-encoding: chunked\r\n\r\n2\r\ntw\r\n1\r\no\r\n0\r\n\r\n"
      "POST http://host/echo?x HTTP/1.0\r\ncontent-length: 5\r\n\r\nthree"
      "POST /echo HTTP/1.1\r\n\r\n");
  EXPECT_EQ(count(said, "HTTP/1.1 200 OK\r\n"), 3u) << said;
  EXPECT_LT(said.find("\r\n\r\none"), said.find("\r\n\r\ntwo"));
  EXPECT_TRUE(said.ends_with("connection: close\r\ndate: Thu, 02 Jan 2025 00:00:00 GMT\r\n\r\nthree")) << said;
}

TEST_F(ServerTest, RefusesWhatIsNoRequest) {
  const std::pair<std::string, std::string> cases[] = {
      {"", ""},
      {"nonsense\r\n\r\n", "HTTP/1.1 400 Bad Request"},
      {"GET /\xDD HTTP/1.1\r\n\r\n", "HTTP/1.1 400 Bad Request"},
      {"GET / HTTP/1.1\r\nx: " + std::string(100'000, 'x') + "\r\n\r\n", "HTTP/1.1 431 Request Header"},
      {"POST /echo HTTP/1.1\r\ncontent-length: 1001\r\n\r\n", "HTTP/1.1 413 Payload Too Large"},
      {"POST /echo HTTP/1.1\r\ncontent-length: 10\r\n\r\nhalf", "HTTP/1.1 400 Bad Request"},
      {"POST /left HTTP/1.1\r\ncontent-length: 10\r\n\r\nhalf", "HTTP/1.1 400 Bad Request"},
      {"POST /echo HTTP/1.1\r\ntransfer-encoding: chunked\r\n\r\nxx\r\n", "HTTP/1.1 400 Bad Request"},
      {"POST /echo HTTP/1.1\r\ntransfer-encoding: other\r\n\r\nGET / HTTP/1.1\r\n\r\n", "HTTP/1.1 400 Bad Request"},
      {"POST /echo HTTP/1.1\r\ntransfer-encoding: gzip, chunked\r\n\r\n0\r\n\r\n", "HTTP/1.1 400 Bad Request"},
  };
  for (const auto& [request, wanted] : cases) {
    const std::string said = talk(request);
    EXPECT_EQ(said.substr(0, wanted.size()), wanted) << request.substr(0, 60);
    EXPECT_EQ(said.empty(), wanted.empty());
  }
}

TEST_F(ServerTest, AsksForTheBodyWhenTheHandlerWantsIt) {
  const auto exchange = [&]() -> Task<> {
    RawPeer client(loop_.executor());
    co_await client.connect(server_.tcp_address());
    co_await client.send("POST /echo HTTP/1.1\r\ncontent-length: 4\r\nexpect: 100-continue\r\n\r\n");
    const std::string go_on = co_await client.receive_until("\r\n\r\n");
    EXPECT_EQ(go_on, "HTTP/1.1 100 Continue\r\n\r\n");
    co_await client.send("text");
    const std::string reply = co_await client.receive_until("text");
    EXPECT_TRUE(reply.starts_with("HTTP/1.1 200 OK")) << reply;

    co_await client.send("POST /refuse HTTP/1.1\r\ncontent-length: 4\r\nexpect: 100-continue\r\n\r\n");
    const std::string refusal = co_await client.receive_until("\r\n\r\n");
    EXPECT_TRUE(refusal.starts_with("HTTP/1.1 403 Forbidden")) << refusal;
  };
  loop_.run(exchange());
}

// A client that is still sending its upload must get the refusal, not a reset connection.
TEST_F(ServerTest, ARefusedUploadStillGetsItsAnswer) {
  const std::string said =
      talk("POST /refuse HTTP/1.1\r\ncontent-length: 20000000\r\n\r\n" + std::string(20'000'000, 'x'));
  EXPECT_TRUE(said.ends_with("file perimission error")) << said;
}

TEST_F(ServerTest, SendsFilesAsAsked) {
  const std::string later = date_text(std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now() + 1h));
  const std::string earlier = "Sun, 06 Nov 1994 08:49:37 GMT";
  const struct {
    std::string path, header, status, body;
  } cases[] = {
      {"/song.mp3", "", "200 OK", "0123456789"},
      {"/s%6Fng.mp3", "range: bytes=2-4", "206 Partial Content", "234"},
      {"/song.mp3", "range: bytes=7-100", "206 Partial Content", "789"},
      {"/song.mp3", "range: bytes=-3", "206 Partial Content", "789"},
      {"/song.mp3", "range: bytes=10-", "416 Range Not Satisfiable", ""},
      {"/song.mp3", "range: bytes=4-2", "200 OK", "0123456789"},
      {"/song.mp3", "range: bytes=2-4\r\nif-range: " + earlier, "200 OK", "0123456789"},
      {"/song.mp3", "range: bytes=2-4\r\nif-range: " + later, "206 Partial Content", "234"},
      {"/song.mp3", "if-modified-since: " + later, "304 Not Modified", ""},
      {"/song.mp3", "if-unmodified-since: " + earlier, "412 Precondition Failed", ""},
      {"/folder", "", "200 OK", "index"},
      {"/", "", "404 Not Found", ""},
      {"/../secret", "", "404 Not Found", ""},
      {"/folder/%2e%2e/%2e%2e/secret", "", "404 Not Found", ""},
      {"/..%2Fsecret", "", "404 Not Found", ""},
      {"/song.mp3%00.html", "", "404 Not Found", ""},
  };
  for (const auto& c : cases) {
    const std::string said =
        talk("GET " + c.path + " HTTP/1.1\r\n" + c.header + (c.header.empty() ? "\r\n" : "\r\n\r\n"));
    EXPECT_TRUE(said.starts_with("HTTP/1.1 " + c.status)) << c.path << " " << c.header << "\n" << said;
    EXPECT_TRUE(said.ends_with("\r\n\r\n" + c.body)) << c.path << " " << c.header << "\n" << said;
  }
  const std::string head = talk("HEAD /song.mp3 HTTP/1.1\r\n\r\n");
  EXPECT_NE(head.find("content-length: 10\r\n"), std::string::npos);
  EXPECT_NE(head.find("content-type: audio/mpeg\r\n"), std::string::npos);
  EXPECT_TRUE(head.ends_with("\r\n\r\n"));
}

TEST_F(ServerTest, SilentConnectionsEndAfterFiveMinutes) {
  const auto exchange = [&]() -> Task<> {
    RawPeer client(loop_.executor());
    co_await client.connect(server_.tcp_address());
    co_await client.send("GET /song.mp3 HTTP/1.1\r\n\r\n");
    co_await client.receive_until("0123456789");
    for (int minute = 0; minute < 6; ++minute) {
      clock_.advance(1min);
      co_await turns();
    }
    const std::string rest = co_await client.receive_all();
    EXPECT_EQ(rest, "");
  };
  loop_.run(exchange());
}

TEST_F(ServerTest, TheDoorOpensAgainAfterAFailedAccept) {
  const auto exchange = [&]() -> Task<> {
    RawPeer client(loop_.executor());
    co_await client.connect(server_.tcp_address());  // waits in the queue of the listener
    {
      const base::NoFreeDescriptors none;
      co_await turns();
    }
    clock_.advance(1s);
    co_await client.send("GET /song.mp3 HTTP/1.0\r\n\r\n");
    const std::string said = co_await client.receive_all();
    EXPECT_TRUE(said.ends_with("0123456789")) << said;
  };
  loop_.run(exchange());
}

// The service needs descriptors for its own work.
TEST_F(ServerTest, ACrowdWaitsAtTheDoorForTheSilentOnesToEnd) {
  const auto exchange = [&]() -> Task<> {
    std::list<RawPeer> idle;
    while (idle.size() < 300) {
      idle.emplace_back(loop_.executor());
      co_await idle.back().connect(server_.tcp_address());
    }
    RawPeer client(loop_.executor());
    co_await client.connect(server_.tcp_address());
    co_await client.send("POST /refuse HTTP/1.0\r\n\r\n");
    co_await turns();
    EXPECT_FALSE(client.has_received());
    clock_.advance(10s);
    const std::string said = co_await client.receive_all();
    EXPECT_TRUE(said.ends_with("file perimission error")) << said;
  };
  loop_.run(exchange());
}

// Getting its pages anew takes a request longer than all the rest.
TEST_F(ServerTest, MemoryServesTheNextRequestAndThenGoesBack) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "a sanitizer has its own heap";
#endif
  const auto new_pages = [&] {
    rusage before, after;
    ::getrusage(RUSAGE_SELF, &before);
    EXPECT_TRUE(talk("GET /megabytes HTTP/1.0\r\n\r\n").ends_with("3000000"));
    ::getrusage(RUSAGE_SELF, &after);
    return after.ru_minflt - before.ru_minflt;
  };
  const auto pause = [&] {
    for (int time = 0; time < 2; ++time) {
      loop_.run(turns());
      clock_.advance(3s);
    }
    loop_.run(turns());
  };
  pause();                                                    // after the start
  for (int request = 0; request < 5; ++request) new_pages();  // until the pieces have found their places
  EXPECT_LT(new_pages(), 100);
  pause();
  EXPECT_GT(new_pages(), 700);
  for (int second = 0; second < 70; ++second) {  // others ask on and on
    talk("GET /song.mp3 HTTP/1.0\r\n\r\n");
    clock_.advance(1s);
  }
  EXPECT_GT(new_pages(), 700);
}

// Each stays below its own bounds; together they would take the device's memory.
TEST_F(ServerTest, WhoLeavesMuchUnreadMakesRoomForOthers) {
  const auto exchange = [&]() -> Task<> {
    std::list<RawPeer> clients;
    while (clients.size() < 10) {
      clients.emplace_back(loop_.executor());
      co_await clients.back().connect(server_.tcp_address());
      co_await clients.back().send("GET /large HTTP/1.0\r\n\r\n");
      co_await turns();
      clock_.advance(1ms);
    }
    const std::string last = co_await clients.back().receive_all();
    EXPECT_TRUE(last.ends_with("end"));
    clients.pop_back();
    int whole = 0;  // the kernel has taken more for some, who then count as quicker
    for (RawPeer& client : clients) {
      const std::string reply = co_await client.receive_all();
      whole += reply.ends_with("end");
    }
    EXPECT_LT(whole, 9);
  };
  loop_.run(exchange());
}

TEST_F(ServerTest, UnfinishedBodiesKeepNoOthersOut) {
  const auto exchange = [&]() -> Task<> {
    std::list<RawPeer> silent;
    while (silent.size() < 30) {
      silent.emplace_back(loop_.executor());
      co_await silent.back().connect(server_.tcp_address());
      co_await silent.back().send("POST /size HTTP/1.0\r\ncontent-length: 10000000\r\n\r\n" + std::string(99'999, 'x'));
    }
    RawPeer client(loop_.executor());
    co_await client.connect(server_.tcp_address());
    co_await client.send("POST /size HTTP/1.0\r\ncontent-length: 100000\r\n\r\n" + std::string(100'000, 'x'));
    for (int tenth = 0; tenth < 100 && !client.has_received(); ++tenth) {
      co_await turns();
      clock_.advance(100ms);
    }
    EXPECT_TRUE(client.has_received());
    const std::string said = co_await client.receive_all();
    EXPECT_TRUE(said.ends_with("100000")) << said;
  };
  loop_.run(exchange());
}

TEST_F(ServerTest, HalfMessagesKeepNoOthersOut) {
  const auto exchange = [&]() -> Task<> {
    const std::string head("\x81\xFF\0\0\0\0\0\x01\x86\xA0\0\0\0\0", 14);  // of 100,000 bytes, with an empty mask
    std::list<RawPeer> clients;
    while (clients.size() < 10) {
      clients.emplace_back(loop_.executor());
      co_await clients.back().connect(server_.tcp_address());
      co_await clients.back().send(handshake);
      co_await clients.back().receive_until("\r\n\r\n");
      co_await clients.back().send(head + std::string(clients.size() < 10 ? 5000 : 100'000, 'x'));
      co_await turns();
    }
    EXPECT_TRUE(clients.back().has_received());
  };
  loop_.run(exchange());
}

TEST_F(ServerTest, AStopWaitsForRunningRequestsButNotForever) {
  RawPeer idle(loop_.executor()), quick(loop_.executor()), endless(loop_.executor());
  const auto exchange = [&]() -> Task<> {
    for (RawPeer* client : {&idle, &quick, &endless}) co_await client->connect(server_.tcp_address());
    co_await quick.send("GET /slow/2 HTTP/1.1\r\n\r\n");
    co_await endless.send("GET /slow/1000 HTTP/1.1\r\n\r\n");
    co_await turns();
    audio_common::Tasks stopping(loop_.executor());
    stopping.spawn(server_.stop(5s));
    co_await turns();
    const std::string nothing = co_await idle.receive_all();
    EXPECT_EQ(nothing, "");
    clock_.advance(2s);
    const std::string answer = co_await quick.receive_all();
    EXPECT_TRUE(answer.ends_with("done")) << answer;
    EXPECT_FALSE(stopping.empty());
    clock_.advance(3s);
    co_await stopping.wait();
    const std::string cut_off = co_await endless.receive_all();
    EXPECT_EQ(cut_off, "");
  };
  loop_.run(exchange());
}

TEST_F(ServerTest, WebSocketsRunUntilTheServerStops) {
  std::string old = handshake;
  old.replace(old.find("13"), 2, "12");
  EXPECT_NE(talk(old).find("Invalid request header \"sec-websocket-version\""), std::string::npos);

  const auto exchange = [&]() -> Task<> {
    RawPeer client(loop_.executor());
    co_await client.connect(server_.tcp_address());
    co_await client.send(handshake);
    const std::string reply = co_await client.receive_until("\r\n\r\n");
    EXPECT_TRUE(reply.starts_with("HTTP/1.1 101 Switching Protocols"));
    EXPECT_NE(reply.find("s3pPLMBiTxaQ9kYGzzhZRbK+xOo="), std::string::npos) << reply;
    co_await client.send(std::string("\x81\x82\0\0\0\0hi", 8));  // a text frame with an empty mask
    const std::string echoed = co_await client.receive_until("hi");
    EXPECT_EQ(echoed, "\x81\x02hi");

    std::list<RawPeer> others;  // they stay, and must leave room
    for (int number = 2; number <= 101; ++number) {
      others.emplace_back(loop_.executor());
      co_await others.back().connect(server_.tcp_address());
      co_await others.back().send(handshake);
      const std::string status = co_await others.back().receive_until("\r\n");
      EXPECT_EQ(status,
                number <= 100 ? "HTTP/1.1 101 Switching Protocols\r\n" : "HTTP/1.1 503 Service Unavailable\r\n");
    }
    co_await server_.stop();
    const std::string rest = co_await client.receive_all();
    EXPECT_EQ(rest, "");
  };
  loop_.run(exchange());
}

}  // namespace http::tests
