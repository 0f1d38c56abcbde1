// A backup as the reply to a request, streamed with its length announced. Belongs to the main loop.
#pragma once

#include <cstdint>
#include <functional>

#include "glib_support/source.h"
#include "zoa-edge-replicate/files/backup.h"
#include "zoa-edge-replicate/server/exchange.h"

namespace zoa_edge_replicate::server {

class Download {
 public:
  // `done` tells whether the client got all of it; it may destroy the download, and is not called from here.
  Download(SharedExchange exchange, files::Paths paths, std::function<void(bool)> done);

 private:
  void send_what_is_offered();
  void piece_written();
  void finish();

  const SharedExchange exchange_;
  const std::function<void(bool)> done_;
  std::uint64_t size_ = 0;  // 0 until the reply has begun
  std::uint64_t sent_ = 0;
  bool is_writing_ = false;
  bool has_failed_ = false;
  glib_support::Source end_;
  glib_support::Source news_;  // set by the backup's worker
  files::Backup backup_;
};

}  // namespace zoa_edge_replicate::server
