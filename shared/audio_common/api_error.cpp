#include "audio_common/api_error.h"

#include <fmt/format.h>

#include "base/text.h"

namespace audio_common {

namespace {

constexpr ApiErrorCodes all_codes[] = {
    {-32602, "Invalid params", 404},    // InvalidResourcePath
    {-32602, "Invalid params", 404},    // ResourceIdNotFound
    {-32601, "Method not found", 405},  // UnsupportedMethod
    {-32700, "Parse error", 400},       // InvalidJson
    {-32602, "Invalid params", 400},    // InvalidParameters
    {409, "Invalid state", 409},        // InvalidState
    {-32000, "Server error", 500},      // InternalServerError
    {409, "Aborted", 409},              // Aborted
};

std::string_view reason_of(const json::Error& error) {
  if (error.kind == json::Error::Kind::syntax) return "InvalidSyntax";
  if (error.kind == json::Error::Kind::end_of_input) return "EarlyEndOfInput";
  switch (error.reason) {
    case json::Error::Reason::invalid_type:
      return "InvalidType";
    case json::Error::Reason::unknown_field:
      return "UnknownField";
    case json::Error::Reason::missing_field:
      return "MissingField";
    case json::Error::Reason::other:
      break;
  }
  return "Other";
}

json::Value errors_of(const ApiError& error) { return json::Array{json::value(error)}; }

ApiError invalid_parameters(std::string reason, std::string message, json::Object extra = {}) {
  return {ApiErrorKind::InvalidParameters, std::move(reason), std::move(message), std::move(extra)};
}

}  // namespace

const ApiErrorCodes& codes(ApiErrorKind kind) { return all_codes[int(kind)]; }

json::Value json_rpc_error(const ApiError& error) {
  const ApiErrorCodes& code = codes(error.domain);
  return json::Object{{"code", code.json_rpc_code}, {"errors", errors_of(error)}, {"message", code.json_rpc_message}};
}

std::string http_error_body(const ApiError& error) {
  const json::Value body = json::Object{{"code", codes(error.domain).http_status}, {"errors", errors_of(error)}};
  return json::compact(body);
}

std::string debug_text(const ApiError& error) {
  return fmt::format("GoogleJsonSuberror {{ domain: {}, reason: {}, message: {}, extra: {} }}",
                     *json::value(error.domain).string(), base::quoted(error.reason), base::quoted(error.message),
                     json::compact(error.extra));
}

ApiError parse_error(const json::Error& error) {
  const bool fits_no_record = error.kind == json::Error::Kind::data;
  // A value tree has no positions: line and column are 0 then, and the text names none.
  return {fits_no_record ? ApiErrorKind::InvalidParameters : ApiErrorKind::InvalidJson,
          std::string(reason_of(error)),
          "Error while parsing json data: " + error.message(),
          {{"line", error.line}, {"column", error.column}}};
}

ApiError resource_id_not_found_error(std::string_view id, std::string_view resource_type) {
  return {ApiErrorKind::ResourceIdNotFound,
          "ExistingIdRequired",
          fmt::format("The resource {} of type {} does not exist in the database.", id, resource_type),
          {{"nonexistingId", id}, {"resource", resource_type}}};
}

ApiError json_pointer_does_not_exist_error(std::string_view pointer) {
  return {ApiErrorKind::InvalidResourcePath,
          "JsonPointerDoesNotExist",
          fmt::format("The json pointer {} points to a key that does not exist.", pointer),
          {{"jsonPtr", pointer}}};
}

ApiError failed_to_save_file_error(std::string_view file, std::string_view reason) {
  return {ApiErrorKind::InternalServerError,
          "FailedToSaveFile",
          fmt::format("Failed to save file {} because {}", file, reason),
          {}};
}

ApiError unknown_resource_type_error(std::string_view path) {
  return {ApiErrorKind::InvalidResourcePath,
          "UnknownResourceType",
          fmt::format("The requested path {} points to a type of resource that does not exist. "
                      "Check that the documentation is valid for this version of the API.",
                      path),
          {{"path", path}}};
}

ApiError unsupported_method_error(std::string_view resource, std::string_view method) {
  return invalid_parameters("UnsupportedMethod", fmt::format("Could not call method {} on {}.", method, resource),
                            {{"resource", resource}, {"method", method}});
}

ApiError path_parameter_parse_error(std::string_view parameter, std::string_view expected) {
  return invalid_parameters("PathParameterParseError", fmt::format("Could not pase {} as {}.", parameter, expected),
                            {{"parameter", parameter}, {"expected", expected}});
}

ApiError syntactically_invalid_json_pointer_error() {
  return invalid_parameters("SyntacticallyInvalidJsonPointer", "The json pointer must contain '/'.");
}

ApiError already_subscribed_error() {
  return invalid_parameters("AlreadySubscribed", "You have an existing identical subscription.");
}

ApiError not_subscribed_error() {
  return invalid_parameters("NotSubscribed", "You do not have an existing subscription.");
}

ApiError integer_out_of_range_error(std::string_view field, std::int64_t value, std::int64_t min, std::int64_t max) {
  return invalid_parameters(
      "IntegerOutOfRange", fmt::format("Out of range {}. Value {} is not in interval [{}, {}]", field, value, min, max),
      {{"field", field}, {"value", value}, {"min", min}, {"max", max}});
}

}  // namespace audio_common
