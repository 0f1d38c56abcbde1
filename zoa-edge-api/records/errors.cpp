#include "zoa-edge-api/records/errors.h"

#include "json/json.h"
#include "json/utf8.h"

namespace zoa_edge_api {

constexpr auto describe(json::As<OperationalApiErrorKind>) {
  return json::names("OperationalApiErrorKind", "ResourceInstanceNotFound", "RequestInvalidEndpoint",
                     "InternalServerError", "ContentTypeNotSupported", "ResourceCollectionNotFound",
                     "HeaderValueNotSupported", "MethodNotAllowed", "InvalidPayload");
}
constexpr auto describe(json::As<OperationalApiError>) {
  using E = OperationalApiError;
  return json::record("ZoaDezuOperationalApiError", json::open, json::member("reason", &E::kind),
                      json::member("message", &E::message), json::member("errors", &E::errors));
}

namespace {

constexpr unsigned operational_statuses[] = {404, 400, 500, 415, 404, 400, 405, 400};

struct KindRow {
  std::string_view name;
  unsigned status;
  std::string_view prefix = {};  // of the text for people
};
constexpr KindRow kinds[] = {
    {"RequestInvalidParameters", 400, "Invalid parameters given: "},
    {"RequestInvalidEndpoint", 400},
    {"RequestPayloadInvalid", 400},
    {"RequestPayloadUnparsable", 400},
    {"RequestActionNotAllowed", 405},
    {"ResourceCollectionNotFound", 404, "Collection not found: "},
    {"ResourceInstanceNotFound", 404},
    {"DatabaseEntryNotFound", 404, "Entry not found: "},
    {"Conflict", 409},
    {"IOError", 500},
    {"TimeOut", 408},
    {"InternalError", 500},
    {"TerminalError", 500},
    {"ProxyCgiError", 500},
    {"SubsequentError", 500},
};
const KindRow& row(ErrorKind kind) { return kinds[std::to_underlying(kind)]; }

struct BasicError {
  std::string code, message;
};
constexpr auto describe(json::As<BasicError>) {
  return json::record("BasicError", json::open, json::member("code", &BasicError::code),
                      json::member("message", &BasicError::message));
}

struct SubsequentError {
  BasicError origin;
  std::vector<BasicError> errors;
};
constexpr auto describe(json::As<SubsequentError>) {
  return json::record("SubsequentError", json::open, json::member("origin", &SubsequentError::origin),
                      json::member("errors", &SubsequentError::errors));
}

struct ErrorResponse {
  unsigned code;
  std::string message;
  std::vector<OperationalApiError> errors;
};
constexpr auto describe(json::As<ErrorResponse>) {
  return json::record("ErrorResponse", json::open, json::member("code", &ErrorResponse::code),
                      json::member("message", &ErrorResponse::message), json::member("errors", &ErrorResponse::errors));
}

BasicError basic(const CallServiceError& error) { return {std::string(row(error.kind).name), error.text()}; }

SubsequentError subsequent(const CallServiceError& error) {
  SubsequentError written{basic(error.errors.front())};
  for (const CallServiceError& later : std::span(error.errors).subspan(1)) written.errors.push_back(basic(later));
  return written;
}

}  // namespace

std::string CallServiceError::text() const {
  if (kind == Kind::SubsequentError) return json::compact(subsequent(*this));
  return std::string(row(kind).prefix) + json::valid_utf8(message);
}

std::string ResponseError::text() const {
  const auto* const error = std::get_if<CallServiceError>(this);
  return error ? error->text() : std::get<OperationalApiError>(*this).message;
}

unsigned ResponseError::status() const {
  if (const auto* const error = std::get_if<CallServiceError>(this)) return row(error->kind).status;
  return operational_statuses[std::to_underlying(std::get<OperationalApiError>(*this).kind)];
}

std::string ResponseError::body() const {
  if (const auto* const error = std::get_if<OperationalApiError>(this))
    return json::pretty(ErrorResponse{status(), error->message, {*error}});
  const auto& error = std::get<CallServiceError>(*this);
  return error.kind == ErrorKind::SubsequentError ? json::pretty(subsequent(error)) : json::pretty(basic(error));
}

std::string basic_error_text(const CallServiceError& error) { return json::compact(basic(error)); }

}  // namespace zoa_edge_api
