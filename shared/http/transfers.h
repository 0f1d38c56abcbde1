// Runs libcurl's transfers on the loop: its sockets and its timer wake the loop, which wakes libcurl. Owned by the
// client and by each of its transfers.
#pragma once

#include <boost/asio/posix/stream_descriptor.hpp>
#include <curl/curl.h>
#include <functional>
#include <map>
#include <memory>

#include "audio_common/task.h"

namespace http {

class Transfers : public std::enable_shared_from_this<Transfers> {
 public:
  explicit Transfers(audio_common::asio::any_io_executor executor);
  Transfers(const Transfers&) = delete;
  ~Transfers();

  // The function is called once, when the transfer has ended by itself. It must not start or remove one.
  using Ended = std::function<void(CURLcode)>;
  void add(CURL* easy, Ended* ended);
  void remove(CURL* easy);

  const audio_common::asio::any_io_executor& executor() const { return executor_; }

 private:
  struct Watched;

  static int on_socket(CURL* easy, curl_socket_t socket, int wanted, Transfers* self, Watched* watched);
  static int on_timer(CURLM* multi, long milliseconds, Transfers* self);
  void wait(const std::shared_ptr<Watched>& watched, int event);
  void act(curl_socket_t socket, int events);

  audio_common::asio::any_io_executor executor_;
  audio_common::asio::steady_timer timer_;
  std::map<curl_socket_t, std::shared_ptr<Watched>> watched_;
  CURLM* multi_;
};

}  // namespace http
