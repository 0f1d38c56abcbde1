#include "zoa-edge-replicate/server/gate.h"

#include <algorithm>
#include <array>
#include <utility>

#include "glib_support/error.h"
#include "glib_support/log.h"
#include "zoa-edge-replicate/model/request_head.h"

namespace zoa_edge_replicate::server {

using namespace glib_support;
using namespace std::chrono_literals;

namespace {

constexpr std::size_t largest_head = 48 << 10;  // the web server's limit is 32 KiB, the library's 64
constexpr std::size_t most_visitors = 64;
constexpr std::string_view refusal = "HTTP/1.1 400 Bad Request\r\nContent-Length: 0\r\nConnection: close\r\n\r\n";

}  // namespace

Gate::Gate(GSocket* door, Admitted admitted) : door_(share(door)), admitted_(std::move(admitted)) { open(); }

void Gate::open() {
  next_ = on_readable(g_socket_get_fd(door_.get()), [this] { let_in(); });
}

void Gate::let_in() {
  ErrorOut error;
  Object<GSocket> connection(g_socket_accept(door_.get(), nullptr, error));
  if (!connection) {
    log_warning("Could not accept a connection: {}", error.message());
    next_ = after(1s, [this] { open(); });
    return;
  }
  // Who sends a head at once is through before so many others have come.
  if (visitors_.size() == most_visitors) visitors_.pop_front();
  const int fd = g_socket_get_fd(connection.get());
  const Place visitor = visitors_.insert(visitors_.end(), {std::move(connection), {}, {}});
  visitor->readable = on_readable(fd, [this, visitor] { read(visitor); });
}

void Gate::read(Place visitor) {
  std::array<char, 8192> piece;
  const gssize size =
      g_socket_receive_with_blocking(visitor->connection.get(), piece.data(), piece.size(), false, nullptr, nullptr);
  std::string& request = visitor->request;
  const std::size_t unseen = request.size() - std::min(request.size(), model::end_of_head.size() - 1);
  request.append(piece.data(), std::max<gssize>(size, 0));
  if (const std::size_t end = request.find(model::end_of_head, unseen); end != request.npos) {
    Visitor leaving = std::move(*visitor);
    visitors_.erase(visitor);
    return admit(std::move(leaving.connection), leaving.request, end + model::end_of_head.size());
  }
  if (size <= 0 || request.size() >= largest_head) visitors_.erase(visitor);
}

void Gate::admit(Object<GSocket> connection, const std::string& request, std::size_t head_size) {
  if (const auto head = model::admit_request_head(std::string_view(request).substr(0, head_size))) {
    return admitted_(std::move(connection), *head + request.substr(head_size));
  }
  g_socket_send(connection.get(), refusal.data(), refusal.size(), nullptr, nullptr);
}

}  // namespace zoa_edge_replicate::server
