// The messages that the site's services and the center exchange over the external broker: an envelope, and in it a
// request or what answers it. Who receives one reads it in steps, because a fault is answered differently in each:
// the envelope, its message, and the message's method or data.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "audio_common/clock.h"
#include "json/json.h"

namespace center_rpc {

// The context is the requester's choice; every answer repeats it.
struct Request {
  std::string context;
  json::Raw method;
};
constexpr auto describe(json::As<Request>) {
  return json::variant_record("RpcMessage::Request", json::open, json::member("context", &Request::context),
                              json::member("method", &Request::method));
}

struct Ack {
  std::string context;
};
constexpr auto describe(json::As<Ack>) {
  return json::variant_record("RpcMessage::Ack", json::open, json::member("context", &Ack::context));
}

struct OkResponse {
  std::string context;
  json::Raw data;
};
constexpr auto describe(json::As<OkResponse>) {
  return json::variant_record("RpcMessage::OkResponse", json::open, json::member("context", &OkResponse::context),
                              json::member("data", &OkResponse::data));
}

struct ErrorResponse {
  std::optional<std::string> context;  // absent: the request could not be read that far
  json::Raw data;
};
constexpr auto describe(json::As<ErrorResponse>) {
  return json::variant_record("RpcMessage::ErrorResponse", json::open, json::member("context", &ErrorResponse::context),
                              json::member("data", &ErrorResponse::data));
}

struct RpcMessage : std::variant<Request, Ack, OkResponse, ErrorResponse> {
  using variant::variant;
};
constexpr auto describe(json::As<RpcMessage>) {
  return json::choice<RpcMessage>("RpcMessage", json::external, "Request", "Ack", "OkResponse", "ErrorResponse");
}

// Since 1970, by the wall clock.
inline std::uint64_t now_millis(const audio_common::Clock& clock) {
  return std::chrono::floor<std::chrono::milliseconds>(clock.wall().time_since_epoch()).count();
}

struct CenterMqttPayload {
  std::uint64_t timestamp;  // from now_millis
  std::string api_version = "1.0.0";
  std::optional<std::string> return_topic, ack_topic;
  json::Raw message;  // an RpcMessage
};
constexpr auto describe(json::As<CenterMqttPayload>) {
  return json::record("CenterMqttPayload", json::open, json::member("timestamp", &CenterMqttPayload::timestamp),
                      json::member("apiVersion", &CenterMqttPayload::api_version),
                      json::member("mqttReturnTopic", &CenterMqttPayload::return_topic),
                      json::member("mqttAckTopic", &CenterMqttPayload::ack_topic),
                      json::member("message", &CenterMqttPayload::message));
}

}  // namespace center_rpc
