#include <boost/asio/local/stream_protocol.hpp>
#include <boost/asio/read_until.hpp>
#include <boost/asio/write.hpp>

#include "audio_common/tests/support.h"
#include "zoa-edge-api/api_clients/rpc/audio_site_client/leader_client.h"

namespace zoa_edge_api {
namespace {

namespace asio = audio_common::asio;
using Local = asio::local::stream_protocol;

std::string answer(unsigned status, std::string_view body, std::string_view header = "") {
  return fmt::format("HTTP/1.1 {} X\r\n{}Content-Length: {}\r\n\r\n{}", status, header, body.size(), body);
}
std::string from_device(unsigned status, std::string_view body) {
  return answer(status, body, "Status-Code-Origin: device\r\n");
}

class LeaderClientTest : public testing::Test {
 protected:
  // The leader takes one request, whose body ends in a brace, gives that answer and hangs up.
  template <class T>
  Result<T> exchange(Task<Result<T>> call, std::string answer) {
    asio::co_spawn(io_, serve(std::move(answer)), [](auto) {});
    Result<T> result;
    audio_common::run(
        io_, [](auto call, auto& result) -> Task<> { result = co_await std::move(call); }(std::move(call), result));
    return result;
  }
  Task<> serve(std::string answer) {
    auto socket = co_await acceptor_.async_accept(asio::use_awaitable);
    request_.clear();
    co_await asio::async_read_until(socket, asio::dynamic_buffer(request_), '}', asio::use_awaitable);
    co_await asio::async_write(socket, asio::buffer(answer), asio::use_awaitable);
  }

  const base::TemporaryDirectory directory_;
  asio::io_context io_;
  Local::acceptor acceptor_{io_, Local::endpoint(directory_ / "leader")};
  LeaderClient client_{io_.get_executor(), {directory_ / "leader", directory_ / "site.json"}};
  std::string request_;
};

TEST_F(LeaderClientTest, SendsAClassSettingExactly) {
  const Uuid id;
  const auto changed =
      exchange(client_.patch_class_setting(id, {.gain_offset = -12}), answer(200, R"({"id":")" + text(id) + R"("})"));
  EXPECT_TRUE(changed);
  EXPECT_EQ(request_,
            "PATCH /v3.0/classSettings/" + text(id) +
                " HTTP/1.1\r\nHost: zuzov-idiz\r\nContent-Type: application/json\r\nContent-Length: 54\r\n\r\n"
                R"({"type":"classSetting","gainOffset":-12.0,"mute":null})");
  EXPECT_EQ(exchange(client_.patch_class_setting(id, {}), answer(200, "{}")).error().kind,
            ErrorKind::RequestPayloadUnparsable);
}

TEST_F(LeaderClientTest, ClassifiesEveryFailure) {
  using enum CallServiceError::Kind;
  const std::string invalid = "Received invalid response from audio site: ";
  const std::string arguments = R"({"Fault":"env:Sender","FaultCode":"ter:InvalidArgs"})";
  const std::string missing = R"({"Fault":"env:Sender","FaultCode":"ter:InvalidArgVal","FaultSubCode":"ter:NotFound"})";
  const std::tuple<std::string, ErrorKind, std::string> cases[] = {
      {answer(400, std::string("a\"\n\0\x01", 5)), RequestPayloadInvalid, invalid + R"(Ok("a\"\n\0\u{1}"))"},
      {answer(400, "\xc3\x28"), RequestPayloadInvalid,
       invalid + "Err(Utf8Error { valid_up_to: 0, error_len: Some(1) })"},
      {answer(400, "a\xe2\x82"), RequestPayloadInvalid, invalid + "Err(Utf8Error { valid_up_to: 1, error_len: None })"},
      {answer(404, missing), RequestInvalidEndpoint, "Resource id were not found in audio site."},
      {answer(409, ""), Conflict, "Destroy site is ongoing when attempting to send request to audio site."},
      {answer(504, ""), TimeOut, "Max timeout was reached when attempting to send request to audio site."},
      {answer(302, "\xff"), InternalError,
       "Received unhandled status code 302 from audio site: failed to parse response"},
      {from_device(400, arguments), RequestPayloadInvalid, arguments},
      {from_device(404, missing), ResourceInstanceNotFound, missing},
      {from_device(504, "\xff"), ProxyCgiError, "\xff"},
      {from_device(200, "ab\xf0\x90\x80z"), RequestPayloadUnparsable, "invalid utf-8 sequence of 3 bytes from index 2"},
      {answer(200, "\xe0"), RequestPayloadUnparsable, "incomplete utf-8 byte sequence from index 0"},
      {"", IOError, ""},
      {"HTTP/1.1 200 X\r\nContent-Length: 9\r\n\r\ncut", InternalError, ""},
  };
  for (const auto& [given, kind, message] : cases) {
    const auto result =
        exchange(client_.send_device_proxy_request({.body = "{}", .method = "GET", .path = "x"}), given);
    ASSERT_FALSE(result) << given;
    EXPECT_EQ(result.error().kind, kind) << given;
    EXPECT_EQ(message.empty() ? "" : result.error().message, message);
  }
}

}  // namespace
}  // namespace zoa_edge_api
