#include "rpc/rpc_transport.h"

#include <array>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include "audio_common/race.h"
#include "base/at_end.h"
#include "base/text.h"
#include "rpc/rpc_header.h"

namespace rpc {

namespace {

RpcError other(std::string text) { return {RpcError::Kind::Other, std::move(text)}; }

}  // namespace

std::string debug_text(const RpcError& error) {
  using Kind = RpcError::Kind;
  switch (error.kind) {
    case Kind::FailedToParseRequest:
      return fmt::format("FailedToParseRequest({})", base::quoted(error.text));
    case Kind::FailedToParseReturnValue:
      return fmt::format("FailedToParseReturnValue({})", base::quoted(error.text));
    case Kind::ReceivedResponseForUnknownRequest:
      return fmt::format("ReceivedResponseForUnknownRequest({})", error.text);
    case Kind::RecvNone:
      return "RecvNone";
    case Kind::Other:
      break;
  }
  return fmt::format("Other({})", base::quoted(error.text));
}

// A reply that somebody waits for, or waited for: it stays until the reply comes.
struct RpcTransport::Pending {
  explicit Pending(const asio::any_io_executor& executor) : known(executor) {}
  void set(Reply value) {
    reply = std::move(value);
    known.notify_all();
  }
  std::optional<Reply> reply;
  audio_common::Wakeup known;
};

RpcTransport::RpcTransport(const asio::any_io_executor& executor, audio_common::Stream stream)
    : stream_(std::move(stream)), requests_(executor, SIZE_MAX), writable_(executor) {}
RpcTransport::~RpcTransport() = default;

Task<> RpcTransport::run() { return run_loops(shared_from_this()); }

Task<> RpcTransport::run_loops(std::shared_ptr<RpcTransport> self) {
  const base::AtEnd end([&] { self->finish(); });
  std::vector<Task<>> loops;
  loops.push_back(self->read());
  loops.push_back(self->write());
  co_await audio_common::race(std::move(loops));
}

void RpcTransport::fail(RpcError error) {
  if (!end_) end_ = std::move(error);
}

void RpcTransport::finish() {
  fail(other("the link was closed"));
  boost::system::error_code ignored;
  stream_.close(ignored);
  requests_.close();
  outgoing_ = {};
  for (const auto& [id, pending] : std::exchange(pending_, {})) {
    pending->set(std::unexpected(RpcError{RpcError::Kind::RecvNone, ""}));
  }
}

Task<> RpcTransport::read() {
  std::string body;
  while (!end_) {
    std::array<unsigned char, 4> prefix;
    const auto [cut, prefix_size] =
        co_await asio::async_read(stream_, asio::buffer(prefix), asio::as_tuple(asio::use_awaitable));
    if (cut == asio::error::eof && prefix_size == 0) co_return fail({RpcError::Kind::RecvNone, ""});
    if (cut) co_return fail(other(cut.message()));
    const std::uint32_t length = std::uint32_t{prefix[0]} << 24 | prefix[1] << 16 | prefix[2] << 8 | prefix[3];
    if (length > longest_message) co_return fail(other(fmt::format("a message of {} bytes is too long", length)));
    body.resize(length);
    const auto [error, size] =
        co_await asio::async_read(stream_, asio::buffer(body), asio::as_tuple(asio::use_awaitable));
    if (error) co_return fail(other(error.message()));
    if (auto fault = route(body)) fail(std::move(*fault));
  }
}

Task<> RpcTransport::write() {
  for (;;) {
    while (outgoing_.empty()) co_await writable_.wait();
    const std::string frames = std::exchange(outgoing_, {});
    const auto [error, size] =
        co_await asio::async_write(stream_, asio::buffer(frames), asio::as_tuple(asio::use_awaitable));
    if (error) co_return fail(other(error.message()));
  }
}

std::optional<RpcError> RpcTransport::route(std::string_view text) {
  auto header = json::read<RpcHeader>(text);
  if (!header) return other(header.error().message());
  if (auto* request = std::get_if<RequestHeader>(&*header)) {
    requests_.try_send(Request{request->id, std::move(request->data)});
    return std::nullopt;
  }
  auto* const response = std::get_if<ResponseHeader>(&*header);
  auto* const refusal = std::get_if<ErrorResponseHeader>(&*header);
  const std::uint32_t id = response ? response->id : refusal->id;
  const auto pending = pending_.extract(id);
  if (!pending) return RpcError{RpcError::Kind::ReceivedResponseForUnknownRequest, std::to_string(id)};
  if (response) {
    pending.mapped()->set(std::move(response->data));
  } else {
    pending.mapped()->set(std::unexpected(RpcError{RpcError::Kind::FailedToParseRequest, std::move(refusal->data)}));
  }
  return std::nullopt;
}

Sent RpcTransport::send(std::string_view body) {
  if (end_) return std::unexpected(other("send failed because receiver is gone"));
  if (body.size() > longest_message) return std::unexpected(other("message too long"));
  const auto length = static_cast<std::uint32_t>(body.size());
  for (const int shift : {24, 16, 8, 0}) outgoing_ += static_cast<char>(length >> shift);
  outgoing_ += body;
  writable_.notify_one();
  return {};
}

Task<RpcTransport::Reply> RpcTransport::request_value(json::Value data) {
  const auto pending = std::make_shared<Pending>(stream_.get_executor());
  const std::uint32_t id = next_id_++;
  if (const auto forgotten = pending_.extract(id)) {
    forgotten.mapped()->set(std::unexpected(RpcError{RpcError::Kind::RecvNone, ""}));
  }
  const std::string body = json::compact(RpcHeader(RequestHeader{id, std::move(data)}));
  if (const Sent sent = send(body); !sent) co_return std::unexpected(sent.error());
  pending_.emplace(id, pending);
  while (!pending->reply) co_await pending->known.wait();
  co_return std::move(*pending->reply);
}

Sent RpcTransport::notify_value(json::Value data) {
  return send(json::compact(RpcHeader(RequestHeader{std::nullopt, std::move(data)})));
}

Task<std::optional<Request>> RpcTransport::next_request() { return requests_.receive(); }

Sent RpcTransport::acknowledge(const Request& request) { return respond_value(request, nullptr); }

Sent RpcTransport::respond_value(const Request& request, json::Value data) {
  if (!request.id) return {};
  return send(json::compact(RpcHeader(ResponseHeader{*request.id, std::move(data)})));
}

Sent RpcTransport::respond_with_error(const Request& request, std::string_view text) {
  if (!request.id) return {};
  return send(json::compact(RpcHeader(ErrorResponseHeader{*request.id, std::string(text)})));
}

}  // namespace rpc
