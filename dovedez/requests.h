// How one task asks another: a request goes into the other's bounded queue, with the way back inside.
//
//   struct SetLeds : Asks<Result<void>> { LedSet leds; };
//   const Result<void> result = co_await ask<SetLeds>(queue, leds);
#pragma once

#include "audio_common/reply.h"
#include "dovedez/runtime.h"

namespace dovedez {

using audio_common::PendingReply;

template <class T>
struct Asks {
  using Answer = T;
  audio_common::Reply<T> reply;
};

// Waits for room in the queue, and for nothing more.
template <class Queued>
Task<> tell(Channel<Queued>& queue, std::type_identity_t<Queued> request) {
  co_await queue.send(std::move(request));
}

template <class Request, class Queued, class... Fields>
Task<PendingReply<typename Request::Answer>> hand_over(Channel<Queued>& queue, Fields... fields) {
  const auto executor = co_await asio::this_coro::executor;
  PendingReply<typename Request::Answer> pending(executor);
  Queued request(Request{{pending.sender()}, fields...});
  co_await queue.send(std::move(request));
  co_return pending;
}

// An answer that can't come any more is a stop.
template <class T>
Task<T> answer_of(PendingReply<T> pending) {
  auto answer = co_await pending.wait();
  if (!answer) stop("a task has gone without answering a request");
  co_return std::move(*answer);
}

template <class Request, class Queued, class... Fields>
Task<typename Request::Answer> ask(Channel<Queued>& queue, Fields... fields) {
  auto pending = co_await hand_over<Request>(queue, fields...);
  co_return co_await answer_of(std::move(pending));
}

template <class T>
void respond(Asks<T>& request, std::type_identity_t<T> answer, std::string_view log_target, std::string_view name) {
  if (!request.reply.send(std::move(answer)))
    log::error(log_target, "Could not respond to {}. Receiver has hung up.", name);
}

}  // namespace dovedez
