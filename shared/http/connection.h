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

class Connection final : public Budget::Client, Caller {
 public:
  Connection(Socket socket, std::span<const Route> routes, Budget& budget, audio_common::Clock& clock)
      : Client(budget), socket_(std::move(socket)), routes_(routes), clock_(clock), reading_(clock), writing_(clock) {}

  Task<> run();

  std::optional<audio_common::Clock::Steady> waiting_since() const override;
  void finish() override;
  void close() override;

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
  audio_common::Clock& clock_;
  Patience reading_;
  mutable Patience writing_;  // a WebSocket does both at a time
  mutable Reader reader_{socket_, writing_};
  WatchedSocket watched_{socket_, reader_};
  Http2Session* http2_ = nullptr;  // when the client speaks that, and while it runs
  bool is_answering_ = false;
  bool is_finishing_ = false;
};

}  // namespace http
