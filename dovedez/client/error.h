// How a request to the accessory fails, in its application or its bootloader.
#pragma once

#include <expected>
#include <memory>
#include <string>
#include <variant>

#include "dovedez/protocol/frame.h"

namespace dovedez::protocol::client_proto {
class Response;
}
namespace dovedez::protocol::loader_proto {
class Response;
}

namespace dovedez::client {

struct NoResponse {};
struct StreamExhausted {};
struct CommunicationError {
  protocol::FrameError error;
};
struct SendError {
  std::error_code error;
};
struct AppResponse {
  std::shared_ptr<const protocol::client_proto::Response> response;
};
struct LoaderResponse {
  std::shared_ptr<const protocol::loader_proto::Response> response;
};
struct Other {
  std::string text;
};

struct ClientError
    : std::variant<NoResponse, StreamExhausted, CommunicationError, SendError, AppResponse, LoaderResponse, Other> {
  using variant::variant;

  template <class Kind>
  const Kind* as() const {
    return std::get_if<Kind>(this);
  }
  bool is_lost_or_broken() const;    // no answer, or a broken frame
  bool is_answer_of_loader() const;  // to a request for the application: the accessory has started anew

  std::string text() const;
  std::string debug_text() const;
};

template <class T = void>
using Result = std::expected<T, ClientError>;

inline std::unexpected<ClientError> failure(ClientError error) { return std::unexpected(std::move(error)); }

}  // namespace dovedez::client
