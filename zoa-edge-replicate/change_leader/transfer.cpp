#include "zoa-edge-replicate/change_leader/transfer.h"

#include <chrono>
#include <optional>

#include "glib_support/log.h"
#include "zoa-edge-replicate/files/backup.h"

namespace zoa_edge_replicate::change_leader {

using namespace glib_support;
using namespace std::chrono;
using files::Backup;

namespace {

constexpr milliseconds speed_window{100};

// The session writes what the request's body holds and then asks, through a signal, for more.
class Transfer {
 public:
  Transfer(device::MemberClient& client, SoupMessage* request, const std::function<bool(const Progress&)>& report)
      : client_(client), request_(request), report_(report) {}

  bool run() {
    if (!begin_archive()) return false;
    soup_message_headers_set_content_type(request_->request_headers, "application/tar", nullptr);
    soup_message_body_set_accumulate(request_->request_body, false);
    const int flags = soup_message_get_flags(request_) | SOUP_MESSAGE_CAN_REBUILD | SOUP_MESSAGE_NEW_CONNECTION;
    soup_message_set_flags(request_, static_cast<SoupMessageFlags>(flags));
    const SignalConnection connections[] = {
        on("restarted", &Transfer::restart),
        on("wrote-headers", &Transfer::send_piece),
        on("wrote-chunk", &Transfer::piece_written),
    };
    return client_.send(request_).has_value();
  }

 private:
  SignalConnection on(const char* signal, void (Transfer::*handler)()) {
    return glib_support::connect<void(SoupMessage*)>(request_, signal,
                                                     [this, handler](SoupMessage*) { (this->*handler)(); });
  }

  bool begin_archive() {
    backup_.emplace(files::get_required_backup_file_paths(files::WithContent::Yes, files::WithSettings::Yes));
    if (!backup_->start()) return false;
    const Backup::Offer offer = backup_->wait_for_offer();
    if (offer.has_failed()) return false;
    soup_message_headers_set_content_length(request_->request_headers, static_cast<goffset>(offer.size));
    progress_ = {.total_bytes = offer.size};
    window_start_ = steady_clock::now();
    window_bytes_ = 0;
    return report_(progress_);
  }

  // After a new challenge, as for a nonce that has run out. A failure shows when the first piece is asked for.
  void restart() {
    soup_message_body_truncate(request_->request_body);
    begin_archive();
  }

  void send_piece() {
    const Backup::Offer offer = backup_->wait_for_offer();
    if (offer.has_failed() || !report_(progress_)) {
      log_info("Cancelling data transfer to new leader");
      soup_message_body_complete(request_->request_body);
      return client_.cancel(request_);
    }
    if (offer.piece.empty()) {
      log_info("Finished data transfer to new leader");
      return soup_message_body_complete(request_->request_body);
    }
    soup_message_body_append(request_->request_body, SOUP_MEMORY_STATIC, offer.piece.data(), offer.piece.size());
  }

  void piece_written() {
    count(backup_->offer().piece.size());
    backup_->notify_written();
    send_piece();
  }

  void count(std::uint64_t bytes) {
    progress_.progress_bytes += bytes;
    window_bytes_ += bytes;
    const auto now = steady_clock::now();
    const auto age = duration_cast<milliseconds>(now - window_start_);
    if (age < speed_window) return;
    if (const std::uint64_t speed = window_bytes_ / age.count() * 1000) progress_.bytes_per_second = speed;
    window_start_ = now;
    window_bytes_ = 0;
  }

  device::MemberClient& client_;
  SoupMessage* const request_;
  const std::function<bool(const Progress&)>& report_;
  std::optional<Backup> backup_;
  Progress progress_;
  steady_clock::time_point window_start_;
  std::uint64_t window_bytes_ = 0;
};

}  // namespace

bool transfer_site(device::MemberClient& new_leader, const std::function<bool(const Progress&)>& report) {
  const auto request = new_leader.prepare_put("/restore/start");
  return request && Transfer(new_leader, request.get(), report).run();
}

}  // namespace zoa_edge_replicate::change_leader
