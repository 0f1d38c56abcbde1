// The WebSocket on a server's connection.
#pragma once

#include <memory>

#include "http/connection.h"
#include "http/websocket.h"

namespace http {

// Answers the upgrade request; a null pointer when the client is gone or asks for something else. The others must
// outlive the result.
Task<std::unique_ptr<WebSocket>> accept_websocket(const WatchedSocket& socket, const Request& request,
                                                  Budget::Client& client, Patience& reading, Patience& writing);

}  // namespace http
