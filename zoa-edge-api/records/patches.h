// Changes as JSON Patch operations, on their three roads: announced by the leader, sent to the leader, and told to the
// WebSocket's clients. Plain values.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "json/json.h"

namespace zoa_edge_api {

enum class PatchOperation : std::uint8_t { Replace, Remove, Add };
constexpr auto describe(json::As<PatchOperation>) { return json::names("PatchOperation", "replace", "remove", "add"); }

struct AudioSiteNotificationBody {
  PatchOperation op = PatchOperation::Replace;
  std::string path;
  std::optional<json::Value> value;  // null reads as none
};
constexpr auto describe(json::As<AudioSiteNotificationBody>) {
  using B = AudioSiteNotificationBody;
  return json::record("AudioSiteNotificationBody", json::open, json::member("op", &B::op),
                      json::member("path", &B::path), json::member("value", &B::value));
}

struct AudioSiteNotificationParams {
  std::string path;
  std::vector<AudioSiteNotificationBody> body;
};
constexpr auto describe(json::As<AudioSiteNotificationParams>) {
  using P = AudioSiteNotificationParams;
  return json::record("AudioSiteNotificationParams", json::open, json::member("path", &P::path),
                      json::member("body", &P::body));
}

struct AudioSiteNotificationEnvelope {
  std::string jsonrpc, method;
  AudioSiteNotificationParams params;
};
constexpr auto describe(json::As<AudioSiteNotificationEnvelope>) {
  using E = AudioSiteNotificationEnvelope;
  return json::record("AudioSiteNotificationEnvelope", json::open, json::member("jsonrpc", &E::jsonrpc),
                      json::member("method", &E::method), json::member("params", &E::params));
}

// For the leader, which gets "value":null for a removal.
struct JsonPatchEntry {
  PatchOperation op = PatchOperation::Replace;
  std::string path;
  json::Value value;
};
constexpr auto describe(json::As<JsonPatchEntry>) {
  return json::record("JsonPatchEntry", json::open, json::member("op", &JsonPatchEntry::op),
                      json::member("path", &JsonPatchEntry::path), json::member("value", &JsonPatchEntry::value));
}

// For the WebSocket, where a removal has no value.
struct WebsocketChange {
  PatchOperation op = PatchOperation::Replace;
  std::string path;
  std::optional<json::Value> value;
};
constexpr auto describe(json::As<WebsocketChange>) {
  using C = WebsocketChange;
  return json::record("WebsocketChange", json::open, json::member("op", &C::op), json::member("path", &C::path),
                      json::member("value", &C::value, json::omitted));
}

struct WebsocketParams {
  std::string path;
  std::vector<WebsocketChange> body;
};
constexpr auto describe(json::As<WebsocketParams>) {
  return json::record("WebsocketParams", json::open, json::member("path", &WebsocketParams::path),
                      json::member("body", &WebsocketParams::body));
}

struct WebsocketNotification {
  std::string jsonrpc = "2.0";
  std::string method = "custom-json-patch+json";
  WebsocketParams params;
};
constexpr auto describe(json::As<WebsocketNotification>) {
  using N = WebsocketNotification;
  return json::record("WebsocketNotification", json::open, json::member("jsonrpc", &N::jsonrpc),
                      json::member("method", &N::method), json::member("params", &N::params));
}

}  // namespace zoa_edge_api
