#include "http/transfers.h"

namespace http {

namespace asio = audio_common::asio;

// One of libcurl's sockets, which libcurl opens and closes.
struct Transfers::Watched {
  Watched(const asio::any_io_executor& executor, curl_socket_t socket) : descriptor(executor, socket) {}

  asio::posix::stream_descriptor descriptor;
  int wanted = 0;   // CURL_POLL_IN, CURL_POLL_OUT or both; 0 when libcurl has let go of it
  int awaited = 0;  // those that the loop waits for
};

Transfers::Transfers(asio::any_io_executor executor) : executor_(executor), timer_(std::move(executor)) {
  static const CURLcode initialised = curl_global_init(CURL_GLOBAL_DEFAULT);
  static_cast<void>(initialised);
  multi_ = curl_multi_init();
  curl_multi_setopt(multi_, CURLMOPT_SOCKETFUNCTION, &Transfers::on_socket);
  curl_multi_setopt(multi_, CURLMOPT_SOCKETDATA, this);
  curl_multi_setopt(multi_, CURLMOPT_TIMERFUNCTION, &Transfers::on_timer);
  curl_multi_setopt(multi_, CURLMOPT_TIMERDATA, this);
  curl_multi_setopt(multi_, CURLMOPT_MAXCONNECTS, 4L);
}

Transfers::~Transfers() { curl_multi_cleanup(multi_); }

void Transfers::add(CURL* easy, Ended* ended) {
  curl_easy_setopt(easy, CURLOPT_PRIVATE, ended);
  curl_multi_add_handle(multi_, easy);
}

void Transfers::remove(CURL* easy) { curl_multi_remove_handle(multi_, easy); }

int Transfers::on_socket(CURL*, curl_socket_t socket, int wanted, Transfers* self, Watched*) {
  if (wanted == CURL_POLL_REMOVE) {
    const auto found = self->watched_.find(socket);
    if (found == self->watched_.end()) return 0;
    found->second->wanted = 0;
    found->second->descriptor.release();
    self->watched_.erase(found);
    return 0;
  }
  auto& watched = self->watched_[socket];
  if (!watched) watched = std::make_shared<Watched>(self->executor_, socket);
  watched->wanted = wanted;
  self->wait(watched, CURL_POLL_IN);
  self->wait(watched, CURL_POLL_OUT);
  return 0;
}

void Transfers::wait(const std::shared_ptr<Watched>& watched, int event) {
  if (!(watched->wanted & event) || (watched->awaited & event)) return;
  watched->awaited |= event;
  const auto ready = [weak = weak_from_this(), watched, event](const boost::system::error_code& fault) {
    watched->awaited &= ~event;
    const auto self = weak.lock();
    if (!self || fault || !(watched->wanted & event)) return;
    self->act(watched->descriptor.native_handle(), event == CURL_POLL_IN ? CURL_CSELECT_IN : CURL_CSELECT_OUT);
    self->wait(watched, event);
  };
  const auto kind =
      event == CURL_POLL_IN ? asio::posix::descriptor_base::wait_read : asio::posix::descriptor_base::wait_write;
  watched->descriptor.async_wait(kind, ready);
}

int Transfers::on_timer(CURLM*, long milliseconds, Transfers* self) {
  if (milliseconds < 0) {
    self->timer_.cancel();
    return 0;
  }
  self->timer_.expires_after(std::chrono::milliseconds(milliseconds));
  self->timer_.async_wait([weak = self->weak_from_this()](const boost::system::error_code& fault) {
    const auto self = weak.lock();
    if (self && !fault) self->act(CURL_SOCKET_TIMEOUT, 0);
  });
  return 0;
}

void Transfers::act(curl_socket_t socket, int events) {
  int running = 0;
  curl_multi_socket_action(multi_, socket, events, &running);
  int left = 0;
  while (const CURLMsg* message = curl_multi_info_read(multi_, &left)) {
    if (message->msg != CURLMSG_DONE) continue;
    Ended* ended = nullptr;
    curl_easy_getinfo(message->easy_handle, CURLINFO_PRIVATE, &ended);
    (*ended)(message->data.result);
  }
}

}  // namespace http
