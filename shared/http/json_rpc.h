// JSON-RPC 2.0 over a WebSocket: requests of a client, one after the other, and the notifications that the service
// pushes to it. One session class for every service; all of it on the loop's thread.
#pragma once

#include <cstdint>
#include <deque>
#include <expected>
#include <memory>
#include <string>

#include "audio_common/api_error.h"
#include "audio_common/clock.h"
#include "http/websocket.h"
#include "json/json.h"

namespace http {

enum class JsonRpcVersion : std::uint8_t { v2 };
constexpr auto describe(json::As<JsonRpcVersion>) { return json::names("JsonRpcVersion", "2.0"); }

struct Params {
  std::string path;
  json::Value body;  // null when absent
};
constexpr auto describe(json::As<Params>) {
  return json::record("Params", json::closed, json::member("path", &Params::path),
                      json::member("body", &Params::body, json::defaulted));
}

// Also the body of a service's HTTP route for single requests.
struct JsonRpc {
  JsonRpcVersion jsonrpc = JsonRpcVersion::v2;
  std::uint32_t id = 0;
  std::string method;
  Params params;
};
constexpr auto describe(json::As<JsonRpc>) {
  return json::record("JsonRpc", json::closed, json::member("jsonrpc", &JsonRpc::jsonrpc),
                      json::member("id", &JsonRpc::id), json::member("method", &JsonRpc::method),
                      json::member("params", &JsonRpc::params));
}

// What a service keeps of a session to push messages to its client. They leave in the order of the calls. The same text
// may be a message, or a piece of one, of many sessions: it is held once.
class Outgoing {
 public:
  using Text = std::shared_ptr<const std::string>;
  using Pieces = std::vector<Text>;

  virtual ~Outgoing() = default;
  // Never waits. False when the session has ended. A client may be disconnected when he falls behind, because a new
  // session starts with the whole state.
  virtual bool send(Pieces message) = 0;
  bool send(Text text) { return send(Pieces{std::move(text)}); }
  bool send(std::string text) { return send(std::make_shared<const std::string>(std::move(text))); }
};

// What a session needs of its service.
class JsonRpcService {
 public:
  using Result = std::expected<json::Value, audio_common::ApiError>;

  virtual ~JsonRpcService() = default;
  // Registers the client and returns its number; texts may be sent from here on, also before this returns.
  virtual Task<std::uint32_t> on_connected(std::shared_ptr<Outgoing> client) = 0;
  // What each request has to wait for before it is read, so that the values of large ones are never there together.
  virtual Task<audio_common::Mutex::Guard> turn() { co_return audio_common::Mutex::Guard(); }
  // Carries out one request; the session takes up no further one before the result is there.
  virtual Task<Result> on_request(std::uint32_t client_number, const std::shared_ptr<Outgoing>& client,
                                  JsonRpc request) = 0;
  // Called once for every number given, also when the server stops.
  virtual Task<> on_closed(std::uint32_t client_number) = 0;
};

// Runs a session to its end. For a route: http::upgrade(request, [&](WebSocket& socket) {
//   return http::serve_jsonrpc_websocket(socket, service); })
Task<> serve_jsonrpc_websocket(WebSocket& socket, JsonRpcService& service,
                               audio_common::Clock& clock = audio_common::system_clock());

}  // namespace http
