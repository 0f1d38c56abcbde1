// A connection that speaks HTTP/2, with a client on the same loop.
#include <boost/asio/local/connect_pair.hpp>
#include <boost/asio/local/stream_protocol.hpp>
#include <nghttp2/nghttp2.h>

#include "base/owned.h"
#include "base/tests/support.h"
#include "http/connection.h"
#include "http/file_reply.h"
#include "support.h"

namespace http::tests {

namespace {

using Pipe = asio::local::stream_protocol::socket;
using Fields = std::vector<Headers::Field>;

Fields head(std::string method, std::string path, std::string scheme = "http") {
  return {{":method", std::move(method)},
          {":scheme", std::move(scheme)},
          {":path", std::move(path)},
          {":authority", "host"}};
}

std::string frame(int type, int flags, std::uint32_t stream, std::string_view content) {
  std::string bytes;
  for (const int shift : {16, 8, 0}) bytes += static_cast<char>(content.size() >> shift);
  bytes += {static_cast<char>(type), static_cast<char>(flags)};
  for (const int shift : {24, 16, 8, 0}) bytes += static_cast<char>(stream >> shift);
  return bytes.append(content);
}
constexpr int headers = 1, settings = 4, ping = 6, continuation = 9, unknown = 99;
constexpr int end_stream = 1, end_headers = 4;

// What the library makes of a client's wishes.
class Http2Client {
 public:
  struct Answer {
    std::string status, body;
    bool has_ended = false;
  };

  explicit Http2Client(Pipe& pipe) : pipe_(pipe) {
    base::Owned<nghttp2_session_callbacks, nghttp2_session_callbacks_del> callbacks;
    nghttp2_session_callbacks_new(base::out(callbacks));
    nghttp2_session_callbacks_set_on_header_callback(
        callbacks.get(), [](nghttp2_session*, const nghttp2_frame* frame, const std::uint8_t* name, std::size_t,
                            const std::uint8_t* value, std::size_t size, std::uint8_t, void* self) {
          if (*name == ':') of(self, frame->hd.stream_id).status.assign(reinterpret_cast<const char*>(value), size);
          return 0;
        });
    nghttp2_session_callbacks_set_on_data_chunk_recv_callback(
        callbacks.get(),
        [](nghttp2_session*, std::uint8_t, std::int32_t id, const std::uint8_t* bytes, std::size_t size, void* self) {
          of(self, id).body.append(reinterpret_cast<const char*>(bytes), size);
          return 0;
        });
    nghttp2_session_callbacks_set_on_stream_close_callback(
        callbacks.get(), [](nghttp2_session*, std::int32_t id, std::uint32_t, void* self) {
          of(self, id).has_ended = true;
          return 0;
        });
    nghttp2_session_client_new(base::out(session_), callbacks.get(), this);
    nghttp2_submit_settings(session_.get(), NGHTTP2_FLAG_NONE, nullptr, 0);
  }

  // The answer fills while the client talks.
  const Answer& ask(const Fields& head, std::string body = {}) {
    std::vector<nghttp2_nv> fields;
    const auto bytes = [](const std::string& text) {
      return reinterpret_cast<std::uint8_t*>(const_cast<char*>(text.data()));
    };
    for (const auto& [name, value] : head)
      fields.push_back({bytes(name), bytes(value), name.size(), value.size(), NGHTTP2_NV_FLAG_NONE});
    std::string& unsent = bodies_.emplace_back(std::move(body));
    const nghttp2_data_provider source{
        .source = {.ptr = &unsent},
        .read_callback = [](nghttp2_session*, std::int32_t, std::uint8_t* to, std::size_t size, std::uint32_t* flags,
                            nghttp2_data_source* source, void*) {
          auto& unsent = *static_cast<std::string*>(source->ptr);
          size = unsent.copy(reinterpret_cast<char*>(to), size);
          unsent.erase(0, size);
          if (unsent.empty()) *flags |= NGHTTP2_DATA_FLAG_EOF;
          return static_cast<ssize_t>(size);
        }};
    const std::int32_t id = nghttp2_submit_request(session_.get(), nullptr, fields.data(), fields.size(),
                                                   unsent.empty() ? nullptr : &source, nullptr);
    return answers_[id];
  }
  void reset_last() {
    nghttp2_submit_rst_stream(session_.get(), NGHTTP2_FLAG_NONE, answers_.rbegin()->first, NGHTTP2_CANCEL);
  }

  Task<> send() {
    const std::uint8_t* bytes = nullptr;
    for (ssize_t size; (size = nghttp2_session_mem_send(session_.get(), &bytes)) > 0;)
      co_await asio::async_write(pipe_, asio::buffer(bytes, size), asio::use_awaitable);
  }
  // Until every answer has ended, or the connection.
  Task<> talk() {
    std::vector<std::uint8_t> buffer(1 << 16);
    while (std::ranges::any_of(answers_, [](const auto& answer) { return !answer.second.has_ended; })) {
      co_await send();
      const auto [fault, size] =
          co_await pipe_.async_read_some(asio::buffer(buffer), asio::as_tuple(asio::use_awaitable));
      if (fault) co_return;
      nghttp2_session_mem_recv(session_.get(), buffer.data(), size);
    }
    co_await send();
  }

 private:
  static Answer& of(void* self, std::int32_t id) { return static_cast<Http2Client*>(self)->answers_[id]; }

  Pipe& pipe_;
  base::Owned<nghttp2_session, nghttp2_session_del> session_;
  std::map<std::int32_t, Answer> answers_;
  std::list<std::string> bodies_;
};

class Http2Test : public testing::Test {
 protected:
  Http2Test() {
    base::write_text(directory_ / "file", file_);
    connect();
  }
  ~Http2Test() override { disconnect(); }

  void connect() {
    disconnect();
    Pipe theirs(loop_.executor());
    asio::local::connect_pair(pipe_, theirs);
    connection_.emplace(Socket(std::move(theirs)), routes_, budget_, audio_common::system_clock());
    serving_.spawn(connection_->run());
  }
  void disconnect() {
    pipe_.close();
    loop_.run(serving_.wait());
  }

  Task<Reply> wait(Request& request) {
    ++waiting_;
    co_await request.caller.left();
    --waiting_;
    co_return empty_response(204);
  }
  Task<> until_waiting(int count) {
    while (waiting_ != count) co_await asio::post(loop_.executor(), asio::use_awaitable);
  }

  const std::string file_ = std::string(1'000'000, 'f');
  const base::TemporaryDirectory directory_;
  int waiting_ = 0;
  const std::vector<Route> routes_ = {
      {"GET HEAD", "file", [this](Request& request) { return file_reply(request, directory_ / "file"); }},
      {"POST", "echo",
       [](Request& request) -> Task<Reply> {
         auto text = co_await request.body.read_all(2'000'000);
         if (!text) co_return std::unexpected(text.error());
         co_return json_response(std::move(*text));
       }},
      {"GET", "wait", [this](Request& request) { return wait(request); }},
  };
  Loop loop_;
  Pipe pipe_{loop_.executor()};
  Budget budget_{loop_.executor(), audio_common::system_clock(), 4};
  std::optional<Connection> connection_;
  audio_common::Tasks serving_{loop_.executor()};
};

}  // namespace

TEST_F(Http2Test, AnswersAllRequestsOfAConnection) {
  const std::string large(1'000'000, 'x');
  Fields too_large = head("GET", "/file");
  too_large.insert(too_large.end(), 2000, {"x", "y"});  // 34 bytes each, as the protocol counts
  const struct {
    Fields head;
    std::string body, status, answer;
  } cases[] = {
      {head("GET", "/file"), "", "200", file_},
      {head("HEAD", "/file"), "", "200", ""},
      {head("POST", "/echo?x"), large, "200", large},
      {head("POST", "/echo"), large + large + large, "413", "The request payload is too large"},
      {head("POST", "/file"), large, "405", "HTTP method not allowed"},
      {too_large, "", "431", ""},
      {head("GET", "/\xDD"), "", "400", ""},
      {head("GET", "file", "other"), "", "404", ""},
      {head("OPTIONS", "*"), "", "404", ""},
      {{{":method", "CONNECT"}, {":authority", "file"}}, "", "404", ""},
  };
  Http2Client client(pipe_);
  std::vector<const Http2Client::Answer*> answers;
  for (const auto& c : cases) answers.push_back(&client.ask(c.head, c.body));
  loop_.run(client.talk());
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    EXPECT_EQ(answers[i]->status, cases[i].status) << i;
    EXPECT_TRUE(answers[i]->body == cases[i].answer) << i << " " << answers[i]->body.substr(0, 100);
  }
}

TEST_F(Http2Test, HandlersSeeTheirClientLeave) {
  Http2Client client(pipe_);
  const auto leave = [&]() -> Task<> {
    for (int i = 0; i < 3; ++i) client.ask(head("GET", "/wait"));
    co_await client.send();
    co_await until_waiting(3);
    client.reset_last();
    co_await client.send();
    co_await until_waiting(2);
    pipe_.close();
    co_await until_waiting(0);
  };
  loop_.run(leave());
}

// Each may hold a file open, and one client can ask on many connections.
TEST_F(Http2Test, RequestsBeyondThePlacesWait) {
  Http2Client client(pipe_);
  const auto fill = [&]() -> Task<> {
    for (int i = 0; i < 6; ++i) client.ask(head("GET", "/wait"));
    co_await client.send();
    while (waiting_ < 4) co_await asio::post(loop_.executor(), asio::use_awaitable);
    EXPECT_EQ(waiting_, 4);
    pipe_.close();
    co_await until_waiting(0);
  };
  loop_.run(fill());
}

// They read nothing, and would cost memory or time for as long as they go on.
TEST_F(Http2Test, WhoOnlyAsksLosesTheConnection) {
  const std::string get = "\x82\x86\x04\x05/wait\x01\x04host";
  std::string requests, pings;
  for (int i = 0; i < 50'000; ++i) {
    requests += frame(headers, end_stream | end_headers, 2 * i + 1, get);
    pings += frame(ping, 0, 0, "12345678");
  }
  // One field of 4000 bytes, and then a byte for each time that it comes again.
  const std::string field = "\x40\x01x\x7F\xA1\x1E" + std::string(4000, 'x');
  const std::string unfolding =
      frame(headers, end_stream, 1, get + field) + frame(continuation, end_headers, 1, std::string(16'000, '\xBE'));
  std::string ignored;
  for (int i = 0; i < 100; ++i) ignored += frame(unknown, 0, 0, std::string(16'000, 'x'));

  for (const auto& [name, costly] : {std::pair("requests", requests), {"pings", pings}, {"a head", unfolding}}) {
    const auto talk = [&]() -> Task<> {
      const std::string bytes = std::string(NGHTTP2_CLIENT_MAGIC) + frame(settings, 0, 0, "") + costly + ignored;
      const auto [fault, size] =
          co_await asio::async_write(pipe_, asio::buffer(bytes), asio::as_tuple(asio::use_awaitable));
      EXPECT_TRUE(fault) << name;
    };
    connect();
    loop_.run(talk());
  }
}

}  // namespace http::tests
