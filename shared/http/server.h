// An HTTP/1.1 and HTTP/2 server with one task per connection, on the loop's thread. Owned by the service, which awaits
// stop() before it lets go of it and of what the handlers use.
#pragma once

#include <chrono>
#include <expected>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "audio_common/clock.h"
#include "http/route.h"

namespace http {

// A UNIX stream socket that is bound and listens already, as systemd passes it. The server takes it over.
struct Unix {
  int descriptor;
};
// "0.0.0.0:8051" or "[::1]:8051"; port 0 takes a free one.
struct Tcp {
  std::string address;
};
using ListenAddress = std::variant<Unix, Tcp>;

class Server {
 public:
  Server(audio_common::asio::any_io_executor executor, std::vector<Route> routes,
         audio_common::Clock& clock = audio_common::system_clock());
  ~Server();

  // Accepts from now on; may be called for several addresses. A failed accept is logged and tried again a second
  // later, for as long as the server runs. The error is a text for the log: the service can't do without its door.
  std::expected<void, std::string> listen(const ListenAddress& address);
  std::string tcp_address() const;  // the last one bound, with its real port

  // For the service's other work: the memory that it took is given back with that of requests.
  void note_use();

  // Closes the listeners and idle connections, lets running requests end for that long, then cancels them.
  // WebSocket sessions see the end of their connection at once. Not to be awaited under a lock that handlers take.
  Task<> stop(std::chrono::nanoseconds grace = std::chrono::seconds(5));

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace http
