// What center scheduling asks of the content store. Loop thread.
#pragma once

#include <optional>
#include <span>

#include "audio_common/content_ids.h"
#include "zoa-edge-api/zoa_center_scheduling/peer.h"

namespace zoa_edge_api::zoa_center_scheduling {

class TrackvaultClient {
 public:
  explicit TrackvaultClient(const audio_common::asio::any_io_executor& executor,
                            std::string socket = "/run/trackvault/httpproxy")
      : peer_(executor, "trackvault", std::move(socket)) {}

  // The store's default proxy, else the environment's.
  Task<Result<http::ProxyChoice>> default_proxy();
  Task<Result<bool>> has_tracklist(const audio_common::TracklistId& id);
  // Lasts as long as the downloads of all its tracks. The store gives it up when the task is cancelled.
  Task<Result<>> post_content(std::string content);

  // What isn't there is removed with success.
  Task<Result<>> remove_trigger_actions(std::span<const audio_common::Uuid> ids);
  Task<Result<>> remove_tracklist(const audio_common::TracklistId& id);

 private:
  Task<Result<>> execute(std::string method, std::string path);

  Peer peer_;
};

}  // namespace zoa_edge_api::zoa_center_scheduling
