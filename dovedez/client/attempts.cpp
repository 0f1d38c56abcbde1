#include "dovedez/client/attempts.h"

#include "dovedez/protocol/messages.h"

namespace dovedez::client {

namespace {

using protocol::FrameError;
namespace client_proto = protocol::client_proto;
namespace loader_proto = protocol::loader_proto;

ClientError refusal(client_proto::Response response) {
  return AppResponse{std::make_shared<const client_proto::Response>(std::move(response))};
}
ClientError refusal(loader_proto::Response response) {
  return LoaderResponse{std::make_shared<const loader_proto::Response>(std::move(response))};
}

template <class Response>
Task<Result<Response>> next_answer(protocol::Link& link, Clock& clock, const Attempts<Response>& attempts) {
  const Clock::Steady deadline = clock.steady() + attempts.timeout;
  for (;;) {
    while (auto arrived = protocol::next_message<Response>(link.received())) {
      if (!*arrived) co_return failure(CommunicationError{arrived->error()});
      Response& response = **arrived;
      if (attempts.is_stale && attempts.is_stale(response)) continue;
      if (response.status() != 0) co_return failure(refusal(std::move(response)));
      co_return std::move(response);
    }
    if (const auto& end = link.ended()) {
      if (!*end) co_return failure(StreamExhausted{});
      co_return failure(CommunicationError{{.kind = FrameError::Kind::IoError, .io_error = *end}});
    }
    if (clock.steady() >= deadline) co_return failure(NoResponse{});
    co_await clock.wait_until(deadline, link.wakeup());
  }
}

}  // namespace

std::chrono::microseconds response_timeout(std::uint64_t bits, std::optional<std::uint32_t> baud_rate,
                                           std::string_view log_target) {
  if (!baud_rate) log::error(log_target, "Could not read configured baudrate.");
  if (baud_rate.value_or(0) == 0) return 1s;
  const std::chrono::microseconds on_the_line(bits * 1'000'000 / *baud_rate);
  return on_the_line + on_the_line / 4;
}

template <class Response>
Task<Result<Response>> send_with_retries(protocol::Link& link, Clock& clock, std::string payload,
                                         Attempts<Response> attempts) {
  const auto note = [&](Attempt attempt) {
    if (attempts.note) attempts.note(attempt);
  };
  ClientError last = NoResponse{};
  for (int made = 0; made < attempts.count; ++made) {
    attempts.clear_arrived();
    const auto sent = co_await link.send_message(payload);
    if (!sent) {
      log::error(attempts.log_target, "Could not send message, retrying: {}", sent.error().message());
      if (attempts.remembers_send_error) last = SendError{sent.error()};
      continue;
    }
    note(Attempt::sent);
    Result<Response> answer = co_await next_answer(link, clock, attempts);
    if (answer) co_return answer;
    last = answer.error();
    if (!last.is_lost_or_broken()) {
      if (last.as<CommunicationError>()) note(Attempt::failed);
      break;
    }
    note(last.as<NoResponse>() ? Attempt::unanswered : Attempt::broken);
  }
  co_return failure(std::move(last));
}

template Task<Result<client_proto::Response>> send_with_retries(protocol::Link&, Clock&, std::string,
                                                                Attempts<client_proto::Response>);
template Task<Result<loader_proto::Response>> send_with_retries(protocol::Link&, Clock&, std::string,
                                                                Attempts<loader_proto::Response>);

}  // namespace dovedez::client
