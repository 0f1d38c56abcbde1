// What travels between the two ends of a player link.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "json/json.h"

namespace rpc {

struct RequestHeader {
  std::optional<std::uint32_t> id;  // absent: no reply is expected
  json::Value data;
};
constexpr auto describe(json::As<RequestHeader>) {
  return json::variant_record("RpcHeader::Request", json::open, json::member("id", &RequestHeader::id),
                              json::member("data", &RequestHeader::data));
}

struct ResponseHeader {
  std::uint32_t id;
  json::Value data;
};
constexpr auto describe(json::As<ResponseHeader>) {
  return json::variant_record("RpcHeader::Response", json::open, json::member("id", &ResponseHeader::id),
                              json::member("data", &ResponseHeader::data));
}

struct ErrorResponseHeader {
  std::uint32_t id;
  std::string data;
};
constexpr auto describe(json::As<ErrorResponseHeader>) {
  return json::variant_record("RpcHeader::ErrorResponse", json::open, json::member("id", &ErrorResponseHeader::id),
                              json::member("data", &ErrorResponseHeader::data));
}

struct RpcHeader : std::variant<RequestHeader, ResponseHeader, ErrorResponseHeader> {
  using variant::variant;
};
constexpr auto describe(json::As<RpcHeader>) {
  return json::choice<RpcHeader>("RpcHeader", json::external, "Request", "Response", "ErrorResponse");
}

}  // namespace rpc
