#include "zoa-edge-api/zoa_center_scheduling/peer.h"

#include <fmt/format.h>

#include "zoa-edge-api/records/http_error_response.h"

namespace zoa_edge_api::zoa_center_scheduling {

Task<Result<Peer::Answer>> Peer::send(std::string method, std::string path, std::optional<std::string> body) {
  http::Outbound request{.method = std::move(method),
                         .url = fmt::format("http://{}{}", name_, path),
                         .unix_socket = socket_,
                         .body = std::move(body)};
  auto answer = co_await client_.open(std::move(request));
  if (!answer) {
    CenterSchedulingError error{Kind::IOError, std::move(answer.error().text), true};
    co_return std::unexpected(std::move(error));
  }
  co_return std::move(*answer);
}

Task<CenterSchedulingError> Peer::refusal_in(http::Download& answer) const {
  const auto internal = [](std::string message) {
    return CenterSchedulingError{Kind::InternalError, std::move(message)};
  };
  const auto body = co_await answer.read_all();
  if (!body) co_return internal(body.error().text);
  const auto response = json::read<HttpErrorResponse>(*body);
  if (!response) co_return internal(response.error().message());
  if (response->errors.empty()) co_return internal("Missing sub error in reply from " + name_);
  co_return map_peer_error(response->errors.front());
}

Task<Result<Peer::Answer>> Peer::request(std::string method, std::string path, std::optional<std::string> body) {
  auto answer = co_await send(std::move(method), std::move(path), std::move(body));
  if (!answer || (*answer)->is_success()) co_return answer;
  auto refusal = co_await refusal_in(**answer);
  co_return std::unexpected(std::move(refusal));
}

Task<Result<>> Peer::order(std::string method, std::string path, std::optional<std::string> body) {
  const auto answer = co_await request(std::move(method), std::move(path), std::move(body));
  if (!answer) co_return std::unexpected(answer.error());
  co_return Result<>();
}

Task<Result<bool>> Peer::has(std::string path) {
  const auto answer = co_await send("GET", std::move(path), std::nullopt);
  if (!answer) co_return std::unexpected(answer.error());
  if ((*answer)->is_success()) co_return true;
  if ((*answer)->status() == 404) co_return false;
  auto refusal = co_await refusal_in(**answer);
  co_return std::unexpected(std::move(refusal));
}

}  // namespace zoa_edge_api::zoa_center_scheduling
