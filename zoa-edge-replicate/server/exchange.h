// One request and its reply, shared by the server and the operation that answers it. The client may go away at any
// time: from then on nothing that is done with the exchange has an effect. Belongs to the main loop.
#pragma once

#include <cstdint>
#include <functional>
#include <libsoup/soup.h>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "glib_support/signal_connection.h"
#include "zoa-edge-replicate/model/error_reason.h"

namespace zoa_edge_replicate::server {

class Exchange : public std::enable_shared_from_this<Exchange> {
 public:
  // Each may be missing, and each may destroy whoever set it.
  struct Listener {
    std::function<void(std::string_view)> got_chunk;
    std::function<void()> got_body;     // the exchange then waits for its answer
    std::function<void()> wrote_piece;  // of a streamed reply
    std::function<void()> finished;     // the reply is out, or the client is gone
  };

  // Before the library has read any of it. `ended` is the server's, and is called after the listener's `finished`.
  Exchange(SoupMessage* message, SoupServer* server, glib_support::Object<GSocket> socket, std::function<void()> ended);

  std::string_view method() const { return message_->method; }
  const char* path() const { return soup_message_get_uri(message_.get())->path; }
  std::optional<std::string> query(const char* name) const;
  bool is_from_old_leader() const { return query("fromOldLeader") == "true"; }  // of today's software, in a move
  std::optional<std::string> sender() const;  // the address from which it came to the device's web server
  SoupMessageHeaders* request_headers() const { return message_->request_headers; }

  // Chunks for which nobody listens are discarded as they arrive.
  void listen(Listener listener) { listener_ = std::move(listener); }
  std::string body;  // of a request that is not streamed
  void pause();
  void resume();
  bool has_whole_body() const { return has_whole_body_; }
  bool is_finished() const { return is_finished_; }
  bool has_hung_up() const;

  // These end the listening. The reply goes out when the rest of the request has been discarded.
  void answer(unsigned status);
  void answer(unsigned status, const char* content_type, std::string_view text);
  void refuse(unsigned status, model::ErrorReason kind, const std::string& message);

  // A reply of 200 in pieces, each of which stays valid until `wrote_piece` or `finished`.
  void begin_download(const char* content_type, std::string_view file_name, std::uint64_t length);
  void write_piece(std::string_view piece);

  // In place of a reply, or of the rest of one.
  void close_connection();
  // For the end of the server: nobody is called any more.
  void abandon();

 private:
  void on_chunk(std::string_view chunk);
  void on_body();
  void on_finished();
  void notify(std::function<void()> function);
  void set_status(unsigned status);
  bool is_answered() const { return message_->status_code != SOUP_STATUS_NONE; }

  const glib_support::Object<SoupMessage> message_;
  SoupServer* const server_;
  const glib_support::Object<GSocket> socket_;
  const std::function<void()> ended_;
  Listener listener_;
  std::size_t bytes_since_pause_ = 0;
  bool is_paused_ = false;
  bool has_whole_body_ = false;
  bool is_finished_ = false;
  std::vector<glib_support::SignalConnection> connections_;
};

using SharedExchange = std::shared_ptr<Exchange>;

// 409 without a body, and the warning that goes with it.
void refuse_transition(Exchange& exchange, std::string_view from, std::string_view to);

}  // namespace zoa_edge_replicate::server
