// The API's two error models, and the replies that they become. Clients, the database, the paging sources and the site
// status fail with CallServiceError; the router and the other resources with OperationalApiError. Plain values.
#pragma once

#include <cstdint>
#include <expected>
#include <fmt/format.h>
#include <string>
#include <variant>
#include <vector>

namespace zoa_edge_api {

struct CallServiceError {
  enum class Kind : std::uint8_t {
    RequestInvalidParameters,
    RequestInvalidEndpoint,
    RequestPayloadInvalid,
    RequestPayloadUnparsable,
    RequestActionNotAllowed,
    ResourceCollectionNotFound,
    ResourceInstanceNotFound,
    DatabaseEntryNotFound,
    Conflict,
    IOError,
    TimeOut,
    InternalError,
    TerminalError,
    ProxyCgiError,    // the message is a device's answer as it came, and need not be UTF-8
    SubsequentError,  // a failure whose rollback failed too
  };
  Kind kind = Kind::InternalError;
  std::string message;
  std::vector<CallServiceError> errors;  // of a SubsequentError: its origin, then the later ones

  std::string text() const;  // for people
};
using ErrorKind = CallServiceError::Kind;

template <class T = void>
using Result = std::expected<T, CallServiceError>;

// return failure(ErrorKind::Conflict, "Device {} does not support line-in", text(id));
template <class... Args>
std::unexpected<CallServiceError> failure(ErrorKind kind, fmt::format_string<Args...> format, Args&&... args) {
  return std::unexpected(CallServiceError{kind, fmt::format(format, std::forward<Args>(args)...)});
}
template <class... Args>
std::unexpected<CallServiceError> internal_error(fmt::format_string<Args...> format, Args&&... args) {
  return failure(ErrorKind::InternalError, format, std::forward<Args>(args)...);
}

// if (!zone) return passed_on(zone);
template <class T, class E>
std::unexpected<E> passed_on(const std::expected<T, E>& failed) {
  return std::unexpected(failed.error());
}

enum class OperationalApiErrorKind : std::uint8_t {
  ResourceInstanceNotFound,
  RequestInvalidEndpoint,
  InternalServerError,
  ContentTypeNotSupported,
  ResourceCollectionNotFound,
  HeaderValueNotSupported,
  MethodNotAllowed,
  InvalidPayload,
};

struct OperationalApiError {
  OperationalApiErrorKind kind = OperationalApiErrorKind::InternalServerError;
  std::string message;
  std::vector<OperationalApiError> errors;  // those that led to this one
};

template <class T = void>
using Operational = std::expected<T, OperationalApiError>;

inline std::unexpected<OperationalApiError> refusal(OperationalApiErrorKind kind, std::string message) {
  return std::unexpected(OperationalApiError{kind, std::move(message)});
}
inline std::unexpected<OperationalApiError> server_error(std::string message) {
  return refusal(OperationalApiErrorKind::InternalServerError, std::move(message));
}

// What a resource fails with.
struct ResponseError : std::variant<CallServiceError, OperationalApiError> {
  using variant::variant;

  std::string text() const;
  unsigned status() const;
  std::string body() const;  // of the HTTP reply
};

// The error as a compact {"code", "message"}.
std::string basic_error_text(const CallServiceError& error);

}  // namespace zoa_edge_api
