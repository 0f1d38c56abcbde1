// One accepted connection of a server: its requests, one after the other, and the replies to them. Lives in the frame
// of its task; the server ends it from outside.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "audio_common/clock.h"
#include "http/route.h"
#include "http/serving.h"

namespace http {

class Http2Session;

class Connection final : Caller {
 public:
  Connection(Socket socket, std::span<const Route> routes, Http2Places& http2_places, audio_common::Clock& clock)
      : socket_(std::move(socket)), routes_(routes), http2_places_(http2_places), clock_(clock) {}
  Connection(const Connection&) = delete;

  Task<> run();

  // Since when the client owes the next bytes or takes none; empty while a handler works and for WebSockets.
  std::optional<audio_common::Clock::Steady> waiting_since() const;
  void finish();  // ends at once when no request is being answered, else behind its reply
  void close();

 private:
  class IncomingBody;

  bool has_left() const override;
  Task<> left() override;

  Task<> run_http2(std::string_view received);
  Task<bool> write(std::string_view head, std::string_view body);
  Task<bool> write_file(const FilePart& part);
  Task<bool> send(const Request& request, Response response, bool is_last);
  Task<> run_websocket(const Request& request, const std::function<Task<>(WebSocket&)>& session);
  Task<> read_until_closed();

  Socket socket_;
  std::span<const Route> routes_;
  Http2Places& http2_places_;
  audio_common::Clock& clock_;
  std::optional<audio_common::Clock::Steady> waiting_since_;
  Http2Session* http2_ = nullptr;  // when the client speaks that, and while it runs
  bool is_answering_ = false;
  bool is_finishing_ = false;
};

}  // namespace http
