#include "zoa-edge-api/zoa_center_scheduling/trackvault_client.h"

#include <cstring>

#include "http/json_rpc.h"
#include "trackvault/tk_shared/stream.h"

namespace zoa_edge_api::zoa_center_scheduling {

Task<Result<http::ProxyChoice>> TrackvaultClient::default_proxy() {
  const auto answer = co_await peer_.request("GET", "/v1/db/defaultProxy");
  if (!answer) co_return std::unexpected(answer.error());
  const auto body = co_await (*answer)->read_all();
  if (!body) co_return fail(Kind::IOError, body.error().text);
  const auto stored = json::read<std::optional<trackvault::tk_shared::Proxy>>(*body);
  if (!stored) co_return fail(Kind::InternalError, stored.error().message());
  if (!*stored) co_return http::FromEnvironment();

  const auto& [url, auth] = **stored;
  http::Proxy proxy{.url = url.text()};
  if (auth) proxy.credentials = http::Credentials{auth->user.text, auth->pass.text};
  if (const auto usable = http::check_proxy(proxy); !usable) co_return fail(Kind::InternalError, usable.error());
  co_return proxy;
}

// One small member of it: its rows may be thousands.
Task<Result<bool>> TrackvaultClient::has_tracklist(const audio_common::TracklistId& id) {
  return peer_.has("/v1/db/tracklists/" + text(id) + "/library");
}

Task<Result<>> TrackvaultClient::post_content(std::string content) {
  return peer_.order("POST", "/internal/center-content", std::move(content));
}

Task<Result<>> TrackvaultClient::remove_trigger_actions(std::span<const audio_common::Uuid> ids) {
  std::string list;
  for (const audio_common::Uuid& id : ids) list.append(list.empty() ? "" : ",").append(text(id));
  return execute("remove", "db/triggerActions/" + list);
}

Task<Result<>> TrackvaultClient::remove_tracklist(const audio_common::TracklistId& id) {
  return execute("remove", "db/tracklists/" + text(id));
}

Task<Result<>> TrackvaultClient::execute(std::string method, std::string path) {
  http::JsonRpc call{.method = std::move(method), .params = {.path = std::move(path)}};
  std::memcpy(&call.id, audio_common::random_uuid().bytes.data(), sizeof call.id);
  return peer_.order("POST", "/execute", json::compact(call));
}

}  // namespace zoa_edge_api::zoa_center_scheduling
