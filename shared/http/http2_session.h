// A connection whose client began with the preface of HTTP/2. Each request runs in a task of its own, through the same
// routes as any other. Lives in the frame of its connection's task.
#pragma once

#include <map>
#include <vector>

#include "base/owned.h"
#include "http/http2_stream.h"

namespace http {

inline constexpr std::string_view http2_preface = NGHTTP2_CLIENT_MAGIC;

class Http2Session {
 public:
  // `moving`: of the connection, whatever its bytes belong to.
  Http2Session(WatchedSocket& socket, Patience& moving, std::span<const Route> routes, Budget::Client& client,
               audio_common::Clock& clock);
  Http2Session(const Http2Session&) = delete;

  // `received`: what has been read from the socket so far, from the preface on. Ends with the last handler.
  Task<> run(std::string_view received);

  // Of the stream that has waited longest for the client, or since the last one ended. Many share a slow line: while
  // that moves, none of them is silent.
  std::optional<audio_common::Clock::Steady> waiting_since() const;
  void finish();  // takes no more requests, and ends behind the last reply

 private:
  struct Callbacks;
  using Handle = base::Owned<nghttp2_session, nghttp2_session_del>;

  Task<> read(std::string_view received);
  Task<> write();
  Task<> serve(std::int32_t id);
  Http2Stream* stream(std::int32_t id);

  void on_head_begins(std::int32_t id);
  void on_frame(const nghttp2_frame& frame);
  void on_data(std::int32_t id, std::string_view bytes);
  void on_closed(std::int32_t id);

  WatchedSocket& watched_;
  Socket& socket_;
  Patience& moving_;
  std::span<const Route> routes_;
  Budget::Client& client_;
  audio_common::Clock& clock_;
  audio_common::Wakeup output_;
  std::map<std::int32_t, Http2Stream> streams_;
  std::vector<std::int32_t> whole_heads_;  // their handlers start when the library has returned
  std::size_t head_size_ = 0;              // of the head that is arriving
  Handle session_;
  audio_common::Tasks handlers_;
  audio_common::Clock::Steady idle_since_;
  bool is_finishing_ = false;
};

}  // namespace http
