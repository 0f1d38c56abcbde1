// A request as a handler sees it, and the reply that it gives. Both belong to the connection's task, on the loop's
// thread, and live until the reply has been sent.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "audio_common/task.h"
#include "base/file_descriptor.h"
#include "http/budget.h"
#include "http/headers.h"
#include "http/refusal.h"
#include "json/json.h"

namespace http {

// The body of a request, read once, from its start to its end. A client that asked whether to send it is told to
// go on at the first read.
class Body {
 public:
  explicit Body(Budget::Client* client = nullptr) : client_(client) {}
  virtual ~Body() {
    if (client_) client_->budget.trim.note_use();
  }
  // At least one byte, as soon as there is one; 0 at the end. The error is the cause in words.
  virtual Task<std::expected<std::size_t, std::string>> read_some(std::span<char> to) = 0;
  virtual std::optional<std::uint64_t> announced_length() const = 0;

  // Once. Refuses more than the limit (payload_too_large), if possible before anything is read. What it takes counts
  // for the client until his request has been answered.
  Task<std::expected<std::string, Refusal>> read_all(std::size_t limit = whole_body_limit);
  // To its end, for a client that reads no reply before it has sent everything.
  Task<> discard();
  // Counts so much for the client, in place of the text: what became of it, or the reply.
  void hold(std::size_t size);
  Budget::Client* client() const { return client_; }  // none in tests

 private:
  Budget::Client* client_;
  Budget::Held held_;
  bool taken_ = false;
};

// Who waits for the reply. A handler runs to its end without him, unless it asks here.
class Caller {
 public:
  virtual ~Caller() = default;
  virtual bool has_left() const = 0;  // as the connection is at this moment
  virtual Task<> left() = 0;          // ends when he has; to be awaited only when the body has been read
};

struct Request {
  std::string method;
  std::string path;   // as sent, not decoded, without the query
  std::string query;  // behind the "?"
  Headers headers;
  std::vector<std::string_view> parameters;  // what the route's "{}" and "**" stand for; parts of the path
  Body& body;
  Caller& caller;

  // Refuse when the header is missing or, for the number, is none.
  std::expected<std::string_view, Refusal> header(std::string_view name) const;
  std::expected<std::uint64_t, Refusal> number_header(std::string_view name) const;
};

struct FilePart {
  base::FileDescriptor file;
  std::uint64_t offset = 0;
  std::uint64_t size = 0;
};

class WebSocket;

struct Response {
  unsigned status = 200;
  Headers headers;  // Content-Length, Date and Connection are added by the server
  std::variant<std::string, FilePart> body;
  // When set, the reply is the switch to a WebSocket, which then runs here until it ends (see websocket.h).
  std::function<Task<>(WebSocket&)> upgraded;
};
using Reply = std::expected<Response, Refusal>;

Response json_response(std::string text, unsigned status = 200);
Response html_response(std::string text);
Response empty_response(unsigned status);

// The text of a JSON body. A Content-Type, where there is one, must be application/json.
Task<std::expected<std::string, Refusal>> read_json_text(Request& request);

// What a client sent, as a record. Small values take many times their text.
bool has_too_many_values(std::string_view text);
template <class T>
std::expected<T, json::Error> read_sent(std::string_view text) {
  if (has_too_many_values(text)) return std::unexpected(json::Error{.text = "too many values"});
  return json::read<T>(text);
}

// The same of a request's body, for which its values count from now on.
template <class T>
std::expected<T, Refusal> json_of(Request& request, std::string text) {
  request.body.hold(json_growth * text.size());
  auto record = read_sent<T>(text);
  if (!record) return std::unexpected(Refusal(Rejection::Kind::body_deserialize, record.error().message()));
  return std::move(*record);
}

// All of it: auto stream = co_await http::read_json<Stream>(request);
template <class T>
Task<std::expected<T, Refusal>> read_json(Request& request) {
  auto text = co_await read_json_text(request);
  if (!text) co_return std::unexpected(std::move(text.error()));
  const std::size_t size = text->size();
  auto record = json_of<T>(request, std::move(*text));
  request.body.hold(size);  // a record takes hardly more, and may wait for long
  co_return record;
}

// "404 Not Found", as log lines and error texts name a status.
std::string status_text(unsigned status);

}  // namespace http
