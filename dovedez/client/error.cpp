#include "dovedez/client/error.h"

#include <fmt/format.h>

#include "base/text.h"
#include "dovedez/protocol/messages.h"

namespace dovedez::client {

namespace {

std::string status_name(const auto& response) {
  const std::string name = Status_Name(response.status());
  return name.empty() ? "Ok" : name;
}

}  // namespace

bool ClientError::is_lost_or_broken() const {
  const auto* const frame = as<CommunicationError>();
  return as<NoResponse>() || (frame && frame->error.is_broken_frame());
}

bool ClientError::is_answer_of_loader() const {
  const auto* const app = as<AppResponse>();
  return app && app->response->status() == protocol::client_proto::InvalidAppLoaderCommand;
}

std::string ClientError::text() const {
  if (as<NoResponse>()) return "no response, is there any volume controller connected?";
  if (as<StreamExhausted>())
    return "the stream was ended unexpectedly, perhaps there is something wrong with the connection to the volume "
           "controller?";
  if (const auto* frame = as<CommunicationError>()) return frame->error.text();
  if (const auto* send = as<SendError>()) return send->error.message();
  if (const auto* app = as<AppResponse>()) return "app responded with error " + status_name(*app->response);
  if (const auto* loader = as<LoaderResponse>()) return "loader responded with error " + status_name(*loader->response);
  return as<Other>()->text;
}

std::string ClientError::debug_text() const {
  if (as<NoResponse>()) return "NoResponse";
  if (as<StreamExhausted>()) return "StreamExhausted";
  if (as<CommunicationError>()) return fmt::format("CommunicationError({})", text());
  if (as<SendError>()) return fmt::format("SendError({})", text());
  if (const auto* app = as<AppResponse>()) return fmt::format("AppResponse({})", protocol::rendered(*app->response));
  if (const auto* loader = as<LoaderResponse>())
    return fmt::format("LoaderResponse({})", protocol::rendered(*loader->response));
  return fmt::format("Other({})", base::quoted(text()));
}

}  // namespace dovedez::client
