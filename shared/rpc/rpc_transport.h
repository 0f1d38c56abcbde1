// Requests and replies between the content store and a player process, over the UNIX stream socket
// that connects them. Both ends use the same transport, and each may ask and serve.
//
// On the wire: a length of four bytes, most significant first, then that many bytes of compact JSON,
// one RpcHeader: {"Request":{"id":7,"data":{"GetNextParams":null}}}.
//
// Owned by shared_ptr: who sends requests may keep it after the link has ended, every call then fails.
// Loop thread only. The link's owner runs `run()`, whose end is the end of the link.
//
//   auto link = std::make_shared<rpc::RpcTransport>(executor, std::move(stream));
//   tasks.spawn(link->run());
//   const PlayerToManagerRequest question = GetNextParams{};
//   const auto reply = co_await link->request<GetNextReply>(question);
//   while (auto request = co_await link->next_request()) {
//     auto command = request->as<ManagerToPlayerRequest>();
//     if (!command) link->respond_with_error(*request, command.error().text);
//     else ..., link->acknowledge(*request);
//   }
#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "audio_common/stream.h"
#include "audio_common/task.h"
#include "json/json.h"

namespace rpc {

namespace asio = boost::asio;
using audio_common::Task;

struct RpcError {
  enum class Kind : std::uint8_t {
    FailedToParseRequest,  // also: the other side answered with an error, whose text this is
    FailedToParseReturnValue,
    ReceivedResponseForUnknownRequest,
    RecvNone,  // the link ended before a reply or a further request came
    Other,
  };
  Kind kind;
  std::string text;  // the unknown request's number for ReceivedResponseForUnknownRequest
};
std::string debug_text(const RpcError& error);  // for log lines: FailedToParseRequest("...")

using Sent = std::expected<void, RpcError>;

// A request of the other side.
struct Request {
  std::optional<std::uint32_t> id;  // absent: no reply is expected, and none is sent
  json::Value data;

  template <class T>
  std::expected<T, RpcError> as() const {
    auto record = json::read<T>(data);
    if (!record) return std::unexpected(RpcError{RpcError::Kind::FailedToParseRequest, record.error().message()});
    return std::move(*record);
  }
};

class RpcTransport : public std::enable_shared_from_this<RpcTransport> {
 public:
  // The announced length of a message is believed up to here.
  static constexpr std::uint32_t longest_message = 16 << 20;

  RpcTransport(const asio::any_io_executor& executor, audio_common::Stream stream);
  ~RpcTransport();

  // Reads and writes until the link fails, the other side leaves or sends what can't be understood,
  // or the task is cancelled. Whoever waits for a reply or a request then gets RecvNone.
  Task<> run();
  // Why the link ended, once it has.
  const std::optional<RpcError>& end() const { return end_; }

  // Waits for the reply. A caller that stops waiting loses its own reply only.
  template <class Reply, class T>
  Task<std::expected<Reply, RpcError>> request(const T& record) {
    return read_reply<Reply>(request_value(json::value(record)));
  }
  // Expects no reply.
  template <class T>
  Sent notify(const T& record) {
    return notify_value(json::value(record));
  }

  // The next request of the other side, in the order of arrival; empty when the link has ended.
  Task<std::optional<Request>> next_request();
  Sent acknowledge(const Request& request);
  template <class T>
  Sent respond(const Request& request, const T& reply) {
    return respond_value(request, json::value(reply));
  }
  Sent respond_with_error(const Request& request, std::string_view text);

 private:
  using Reply = std::expected<json::Value, RpcError>;
  struct Pending;

  Task<Reply> request_value(json::Value data);
  Sent notify_value(json::Value data);
  Sent respond_value(const Request& request, json::Value data);

  template <class T>
  static Task<std::expected<T, RpcError>> read_reply(Task<Reply> waiting) {
    const Reply reply = co_await std::move(waiting);
    if (!reply) co_return std::unexpected(reply.error());
    auto record = json::read<T>(*reply);
    if (!record) {
      co_return std::unexpected(RpcError{RpcError::Kind::FailedToParseReturnValue, record.error().message()});
    }
    co_return std::move(*record);
  }

  static Task<> run_loops(std::shared_ptr<RpcTransport> self);
  Task<> read();
  Task<> write();
  std::optional<RpcError> route(std::string_view text);  // an error ends the link
  Sent send(std::string_view body);
  void fail(RpcError error);
  void finish();

  audio_common::Stream stream_;
  audio_common::Channel<Request> requests_;
  std::string outgoing_;  // frames in order, not yet taken by the writing loop
  audio_common::Wakeup writable_;
  std::map<std::uint32_t, std::shared_ptr<Pending>> pending_;
  std::uint32_t next_id_ = 0;
  std::optional<RpcError> end_;
};

}  // namespace rpc
