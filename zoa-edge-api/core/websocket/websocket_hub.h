// The WebSocket's clients, who only listen: each gets the whole state first and then every change. Owned by the
// service, on the loop's thread.
#pragma once

#include <functional>
#include <map>
#include <vector>

#include "http/json_rpc.h"
#include "zoa-edge-api/core/api_router/resource_change.h"

namespace zoa_edge_api {

using audio_common::Task;

class WebsocketHub final : public http::JsonRpcService {
 public:
  // Must not wait between reading the state and returning it, or a client would miss what happens meanwhile.
  using WholeState = std::function<Task<std::vector<ResourceChange>>()>;
  explicit WebsocketHub(WholeState whole_state) : whole_state_(std::move(whole_state)) {}

  bool has_clients() const { return !clients_.empty(); }
  void push_notification(std::vector<ResourceChange> changes);  // nothing where they make no entry

  Task<std::uint32_t> on_connected(std::shared_ptr<http::Outgoing> client) override;
  Task<Result> on_request(std::uint32_t client_number, const std::shared_ptr<http::Outgoing>& client,
                          http::JsonRpc request) override;
  Task<> on_closed(std::uint32_t client_number) override;

 private:
  WholeState whole_state_;
  std::map<std::uint32_t, std::shared_ptr<http::Outgoing>> clients_;
  std::uint32_t last_number_ = 0;
};

}  // namespace zoa_edge_api
