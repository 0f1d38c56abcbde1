// A WebSocket in server role, after its upgrade. Belongs to the connection's task and what that task starts; one may
// read while another writes.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "http/message.h"

namespace http {

class WebSocket {
 public:
  struct Message {
    bool is_text = true;
    std::string data;
    Budget::Held held;
  };

  explicit WebSocket(Budget::Client& client) : client(client) {}
  virtual ~WebSocket() = default;
  // Empty when the connection has ended, however it did. Pings are answered on the way.
  virtual Task<std::optional<Message>> read() = 0;
  // A message, or one piece of it after the other. False when the connection has ended. One write or ping at a time.
  virtual Task<bool> write_text(std::string_view text, bool is_last = true) = 0;
  virtual Task<bool> ping(std::string_view payload) = 0;
  // Ends the connection at once: readers and writers return.
  virtual void close() = 0;

  Budget::Client& client;  // counts what the session keeps for it
};

// The reply of a route that takes WebSockets: checks the upgrade headers, then hands the connection to the session.
Task<Reply> upgrade(Request& request, std::function<Task<>(WebSocket&)> session);

}  // namespace http
