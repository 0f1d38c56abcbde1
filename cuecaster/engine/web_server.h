// The scheduler's API over HTTP and WebSocket. Every request waits for the shared context's lock and is carried out by
// the dispatcher. The context must outlive the server that serves the routes.
#pragma once

#include <vector>

#include "cuecaster/engine/context.h"
#include "http/route.h"

namespace cuecaster::engine {

// The sessions of WebSocket clients; they end before this does.
class Sessions final : public http::JsonRpcService {
 public:
  explicit Sessions(CuecasterContext& context) : context_(context) {}

  // The client gets the whole state first.
  Task<std::uint32_t> on_connected(std::shared_ptr<http::Outgoing> client) override;
  Task<audio_common::Mutex::Guard> turn() override { return context_.mutex.lock(); }
  Task<Result> on_request(std::uint32_t client_number, const std::shared_ptr<http::Outgoing>& client,
                          http::JsonRpc request) override;
  Task<> on_closed(std::uint32_t client_number) override;

 private:
  CuecasterContext& context_;
};

std::vector<http::Route> routes(CuecasterContext& context, Sessions& sessions);

}  // namespace cuecaster::engine
