// The error vocabulary that the services show to their clients. An API error is a value; at the
// program's edge it becomes a JSON-RPC error or an HTTP reply.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "json/json.h"

namespace audio_common {

enum class ApiErrorKind : std::uint8_t {
  InvalidResourcePath,
  ResourceIdNotFound,
  UnsupportedMethod,
  InvalidJson,
  InvalidParameters,
  InvalidState,
  InternalServerError,
  Aborted,
};
constexpr auto describe(json::As<ApiErrorKind>) {
  return json::names("ApiErrorKind", "InvalidResourcePath", "ResourceIdNotFound", "UnsupportedMethod", "InvalidJson",
                     "InvalidParameters", "InvalidState", "InternalServerError", "Aborted");
}

struct GoogleJsonSuberror {
  ApiErrorKind domain;
  std::string reason;   // "ExistingIdRequired"
  std::string message;  // a sentence for people
  json::Object extra;   // written beside the other members
};
constexpr auto describe(json::As<GoogleJsonSuberror>) {
  return json::record("GoogleJsonSuberror", json::open, json::member("domain", &GoogleJsonSuberror::domain),
                      json::member("reason", &GoogleJsonSuberror::reason),
                      json::member("message", &GoogleJsonSuberror::message),
                      json::flattened(&GoogleJsonSuberror::extra));
}
using ApiError = GoogleJsonSuberror;

struct ApiErrorCodes {
  int json_rpc_code;
  std::string_view json_rpc_message;
  unsigned http_status;
};
const ApiErrorCodes& codes(ApiErrorKind kind);

json::Value json_rpc_error(const ApiError& error);   // {"code", "errors", "message"}
std::string http_error_body(const ApiError& error);  // {"code", "errors"}, compact
std::string debug_text(const ApiError& error);       // for log lines

// The errors that the services share.
ApiError parse_error(const json::Error& error);
ApiError resource_id_not_found_error(std::string_view id, std::string_view resource_type);
ApiError json_pointer_does_not_exist_error(std::string_view pointer);
ApiError failed_to_save_file_error(std::string_view file, std::string_view reason);
ApiError unknown_resource_type_error(std::string_view path);
ApiError unsupported_method_error(std::string_view resource, std::string_view method);
ApiError path_parameter_parse_error(std::string_view parameter, std::string_view expected);
ApiError syntactically_invalid_json_pointer_error();
ApiError already_subscribed_error();
ApiError not_subscribed_error();
ApiError integer_out_of_range_error(std::string_view field, std::int64_t value, std::int64_t min, std::int64_t max);

}  // namespace audio_common
