#include "zoa-edge-replicate/server/exchange.h"

#include <fmt/format.h>
#include <utility>

#include "glib_support/error.h"
#include "glib_support/log.h"
#include "zoa-edge-replicate/files/file_system.h"

namespace zoa_edge_replicate::server {

using namespace glib_support;

Exchange::Exchange(SoupMessage* message, SoupServer* server, Object<GSocket> socket, std::function<void()> ended)
    : message_(share(message)), server_(server), socket_(std::move(socket)), ended_(std::move(ended)) {
  soup_message_body_set_accumulate(message->request_body, false);
  const auto on = [&](const char* signal, auto handler) {
    connections_.push_back(
        glib_support::connect<void(SoupMessage*)>(message, signal, [handler](SoupMessage*) { handler(); }));
  };
  on("got-body", [this] { on_body(); });
  on("wrote-chunk", [this] { notify(listener_.wrote_piece); });
  on("finished", [this] { on_finished(); });
  connections_.push_back(glib_support::connect<void(SoupMessage*, SoupBuffer*)>(
      message, "got-chunk", [this](SoupMessage*, SoupBuffer* chunk) {
        on_chunk({chunk->data, chunk->length});
      }));
}

std::optional<std::string> Exchange::query(const char* name) const {
  const char* const encoded = soup_message_get_uri(message_.get())->query;
  if (!encoded) return std::nullopt;
  const HashTable values(soup_form_decode(encoded));
  const auto* const value = static_cast<const char*>(g_hash_table_lookup(values.get(), name));
  return value ? std::optional<std::string>(value) : std::nullopt;
}

std::optional<std::string> Exchange::sender() const {
  const char* const header = soup_message_headers_get_list(request_headers(), "X-forwarded-for");
  if (!header) return std::nullopt;
  const std::string addresses = header;
  return addresses.substr(0, addresses.find(','));
}

void Exchange::pause() {
  if (is_finished_) return;
  is_paused_ = true;
  bytes_since_pause_ = 0;
  soup_server_pause_message(server_, message_.get());
}

void Exchange::resume() {
  // The library would answer a whole request by itself, with 500.
  if (is_finished_ || (has_whole_body_ && !is_answered())) return;
  is_paused_ = false;
  soup_server_unpause_message(server_, message_.get());
}

bool Exchange::has_hung_up() const {
  return is_finished_ || (g_socket_condition_check(socket_.get(), G_IO_HUP) & G_IO_HUP);
}

void Exchange::answer(unsigned status) {
  listener_ = {};
  set_status(status);
  if (is_paused_) resume();
}

void Exchange::answer(unsigned status, const char* content_type, std::string_view text) {
  soup_message_set_response(message_.get(), content_type, SOUP_MEMORY_COPY, text.data(), text.size());
  answer(status);
}

void Exchange::refuse(unsigned status, model::ErrorReason kind, const std::string& message) {
  answer(status, "application/json", error_str(kind, message));
}

void Exchange::begin_download(const char* content_type, std::string_view file_name, std::uint64_t length) {
  SoupMessageHeaders* const headers = message_->response_headers;
  soup_message_headers_set_content_type(headers, content_type, nullptr);
  soup_message_headers_replace(headers, "Content-Disposition",
                               fmt::format("attachment; filename=\"{}\"", file_name).c_str());
  soup_message_headers_set_content_length(headers, static_cast<goffset>(length));
  soup_message_body_set_accumulate(message_->response_body, false);
  set_status(SOUP_STATUS_OK);
}

// The library pauses the message by itself whenever it has written all that it has.
void Exchange::write_piece(std::string_view piece) {
  soup_message_body_append(message_->response_body, SOUP_MEMORY_STATIC, piece.data(), piece.size());
  resume();
}

// The descriptor stays the library's, which finishes the message when it can neither read nor write.
void Exchange::close_connection() {
  if (is_finished_) return;
  ErrorOut error;
  if (!g_socket_shutdown(socket_.get(), true, true, error)) {
    log_warning("Failed to close socket: {}", error.message());
  }
  if (!is_answered()) set_status(SOUP_STATUS_INTERNAL_SERVER_ERROR);
  soup_message_body_complete(message_->response_body);
  resume();
}

void Exchange::abandon() {
  is_finished_ = true;
  connections_.clear();
}

void Exchange::on_chunk(std::string_view chunk) {
  if (const auto got_chunk = listener_.got_chunk) got_chunk(chunk);
  // The library reads on as long as there is something to read: a fast client would have the loop to itself.
  bytes_since_pause_ += chunk.size();
  if (is_paused_ || bytes_since_pause_ < files::largest_hand_over) return;
  pause();
  resume();
}

void Exchange::on_body() {
  has_whole_body_ = true;
  if (!is_answered()) pause();
  notify(listener_.got_body);
}

void Exchange::on_finished() {
  const SharedExchange alive = shared_from_this();
  is_finished_ = true;
  notify(std::exchange(listener_, {}).finished);
  ended_();
}

void Exchange::set_status(unsigned status) {
  soup_message_headers_replace(message_->response_headers, "Connection", "close");
  soup_message_set_status(message_.get(), status);
}

void Exchange::notify(std::function<void()> function) {
  if (function) function();
}

void refuse_transition(Exchange& exchange, std::string_view from, std::string_view to) {
  log_warning("State transition not allowed: {} to {}.", from, to);
  exchange.answer(SOUP_STATUS_CONFLICT);
}

}  // namespace zoa_edge_replicate::server
