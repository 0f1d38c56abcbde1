// What center scheduling asks of the scheduler. A schedule's id there is the UUID's usual text, however the center
// wrote it. Loop thread.
#pragma once

#include "audio_common/uuid.h"
#include "zoa-edge-api/zoa_center_scheduling/peer.h"

namespace zoa_edge_api::zoa_center_scheduling {

class CuecasterClient {
 public:
  explicit CuecasterClient(const audio_common::asio::any_io_executor& executor,
                           std::string socket = "/run/cuecaster/httpproxy")
      : peer_(executor, "cuecaster", std::move(socket)) {}

  Task<Result<>> put_schedule(const audio_common::Uuid& id, std::string schedule) {
    return peer_.order("PUT", path_of(id), std::move(schedule));
  }
  Task<Result<>> delete_schedule(const audio_common::Uuid& id) { return peer_.order("DELETE", path_of(id)); }
  // The scheduler disables the other schedules of the same player.
  Task<Result<>> enable_schedule(const audio_common::Uuid& id) {
    return peer_.order("POST", "/internal/enable-schedule-of-type", json::compact(id));
  }

 private:
  static std::string path_of(const audio_common::Uuid& id) { return "/configuration/schedules/" + text(id); }

  Peer peer_;
};

}  // namespace zoa_edge_api::zoa_center_scheduling
