// The store's one door for its clients: HTTP and WebSocket. The start-up makes the sessions and the server that serves
// these routes, and ends the server before both the sessions and the store; everything here runs on the loop's thread.
//
//   Sessions sessions(store);
//   http::Server server(executor, routes(store, sessions));
#pragma once

#include <vector>

#include "http/json_rpc.h"
#include "http/route.h"
#include "trackvault/content_store/trackvault.h"

namespace trackvault::tk_webserver {

using audio_common::Task;
using content_store::Trackvault;

// The WebSocket clients: each gets the whole state, then every change, and may send calls.
class Sessions final : public http::JsonRpcService {
 public:
  explicit Sessions(Trackvault& store) : store_(store) {}

  Task<std::uint32_t> on_connected(std::shared_ptr<http::Outgoing> client) override;
  Task<Result> on_request(std::uint32_t client_number, const std::shared_ptr<http::Outgoing>& client,
                          http::JsonRpc request) override;
  Task<> on_closed(std::uint32_t client_number) override;

 private:
  Trackvault& store_;
};

// Files of the device's own web pages come from "./static".
std::vector<http::Route> routes(Trackvault& store, Sessions& sessions);

}  // namespace trackvault::tk_webserver
