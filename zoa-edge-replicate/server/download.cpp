#include "zoa-edge-replicate/server/download.h"

#include <fmt/format.h>

#include "glib_support/log.h"

namespace zoa_edge_replicate::server {

using namespace glib_support;

namespace {

std::string file_name() {
  const DateTime now(g_date_time_new_now_local());
  return fmt::format("DIZO_AudioSite_Conf_{}.eec", Text(g_date_time_format(now.get(), "%Y%m%d_%H:%M:%S")).get());
}

}  // namespace

Download::Download(SharedExchange exchange, files::Paths paths, std::function<void(bool)> done)
    : exchange_(std::move(exchange)),
      done_(std::move(done)),
      backup_(std::move(paths), [this] { news_ = soon([this] { send_what_is_offered(); }); }) {
  if (exchange_->is_finished()) {
    end_ = soon([this] { finish(); });
  } else if (backup_.start()) {
    exchange_->listen({.wrote_piece = [this] { piece_written(); }, .finished = [this] { finish(); }});
  } else {
    log_warning("Failed to start backup.");
    has_failed_ = true;
    exchange_->answer(SOUP_STATUS_INTERNAL_SERVER_ERROR, "text/plain", "Failed to start backup.");
    end_ = soon([this] { finish(); });
  }
}

void Download::send_what_is_offered() {
  if (is_writing_ || has_failed_) return;
  const files::Backup::Offer offer = backup_.offer();
  if (offer.has_failed()) {
    has_failed_ = true;
    // A client that has the length would wait for the rest for ever.
    if (size_ != 0) return exchange_->close_connection();
    exchange_->answer(SOUP_STATUS_INTERNAL_SERVER_ERROR);
    return finish();
  }
  if (offer.piece.empty()) return;
  if (size_ == 0) {
    size_ = offer.size;
    log_info("Backup indexing complete, archive size: {}", size_);
    exchange_->begin_download("application/tar", file_name(), size_);
  }
  is_writing_ = true;
  exchange_->write_piece(offer.piece);
}

void Download::piece_written() {
  is_writing_ = false;
  sent_ += backup_.offer().piece.size();
  backup_.notify_written();
  // Its failure may have come meanwhile; the next piece will wake us.
  if (backup_.offer().has_failed()) end_ = soon([this] { send_what_is_offered(); });
}

void Download::finish() {
  const bool is_whole = size_ != 0 && sent_ == size_;
  if (is_whole) {
    log_info("Sent entire message, size: {}", sent_);
  } else if (has_failed_) {
    log_warning("Backup operation failed.");
  } else {
    log_warning("I/O error occurred while sending response to the client.");
  }
  const auto done = done_;
  done(is_whole);
}

}  // namespace zoa_edge_replicate::server
