#include "http/server.h"

#include <boost/asio/basic_socket_acceptor.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <cerrno>
#include <fcntl.h>
#include <sys/socket.h>

#include "audio_common/logging.h"
#include "http/connection.h"

namespace http {

namespace {

namespace asio = audio_common::asio;
namespace log = audio_common::log;
using namespace std::chrono_literals;
using Protocol = asio::generic::stream_protocol;
using Acceptor = asio::basic_socket_acceptor<Protocol>;

constexpr std::string_view log_target = "http::server";

std::expected<asio::ip::tcp::endpoint, std::string> parse_tcp_address(const std::string& text) {
  const std::size_t colon = text.rfind(':');
  std::string host = text.substr(0, colon);
  if (host.starts_with('[') && host.ends_with(']'))
    host = host.substr(1, host.size() - 2);
  else if (host.find(':') != std::string::npos)
    host.clear();
  boost::system::error_code fault;
  const auto address = asio::ip::make_address(host, fault);
  const std::string port = colon == std::string::npos ? "" : text.substr(colon + 1);
  const bool is_port = !port.empty() && port.size() <= 5 && port.find_first_not_of("0123456789") == std::string::npos &&
                       std::stoul(port) <= 65535;
  if (fault || !is_port) return std::unexpected("invalid socket address syntax");
  return asio::ip::tcp::endpoint(address, static_cast<std::uint16_t>(std::stoul(port)));
}

bool concerns_one_connection(int fault) {
  return fault == ECONNREFUSED || fault == ECONNABORTED || fault == ECONNRESET || fault == EINTR;
}

}  // namespace

struct Server::State {
  State(asio::any_io_executor executor, std::vector<Route> routes, audio_common::Clock& clock)
      : executor(executor),
        routes(std::move(routes)),
        clock(clock),
        listening(executor),
        serving(executor),
        budget(executor, clock) {}

  std::expected<Acceptor, std::string> open(const Unix& address);
  std::expected<Acceptor, std::string> open(const Tcp& address);
  Task<> accept(Acceptor acceptor);
  std::expected<Socket, int> accept_one(Acceptor& acceptor);
  Task<> serve(Socket socket);
  Task<> cancel_after(std::chrono::nanoseconds grace);

  asio::any_io_executor executor;
  std::vector<Route> routes;
  audio_common::Clock& clock;
  std::string tcp_address;
  audio_common::Tasks listening, serving;
  Budget budget;
  bool is_stopping = false;
};

std::expected<Acceptor, std::string> Server::State::open(const Unix& address) {
  Acceptor acceptor(executor);
  boost::system::error_code fault;
  acceptor.assign(Protocol(AF_UNIX, 0), address.descriptor, fault);
  if (!fault) acceptor.non_blocking(true, fault);
  if (fault) return std::unexpected(fault.message());
  log::info(log_target, "listening with custom incoming");
  return acceptor;
}

std::expected<Acceptor, std::string> Server::State::open(const Tcp& address) {
  const auto endpoint = parse_tcp_address(address.address);
  if (!endpoint) return std::unexpected(endpoint.error());
  Acceptor acceptor(executor);
  boost::system::error_code fault;
  acceptor.open(Protocol(endpoint->protocol()), fault);
  ::fcntl(acceptor.native_handle(), F_SETFD, FD_CLOEXEC);
  if (!fault) acceptor.set_option(Acceptor::reuse_address(true), fault);
  if (!fault) acceptor.bind(*endpoint, fault);
  if (!fault) acceptor.listen(Acceptor::max_listen_connections, fault);
  if (!fault) acceptor.non_blocking(true, fault);
  if (fault) return std::unexpected(fmt::format("error binding to {}: {}", address.address, fault.message()));

  asio::ip::tcp::endpoint bound;
  const auto actual = acceptor.local_endpoint();
  std::memcpy(bound.data(), actual.data(), actual.size());
  std::string host = bound.address().to_string();
  if (bound.address().is_v6()) host = "[" + host + "]";
  tcp_address = fmt::format("{}:{}", host, bound.port());
  log::info(log_target, "listening on http://{}", tcp_address);
  return acceptor;
}

Task<> Server::State::accept(Acceptor acceptor) {
  for (;;) {
    co_await budget.wait_for_connection();
    auto socket = accept_one(acceptor);
    if (socket) {
      serving.spawn(serve(std::move(*socket)));
    } else if (socket.error() == EAGAIN) {
      co_await acceptor.async_wait(Acceptor::wait_read, asio::use_awaitable);
    } else if (!concerns_one_connection(socket.error())) {
      log::error(log_target, "accept error: {}", std::generic_category().message(socket.error()));
      co_await clock.sleep(1s);
    }
  }
}

// Asio's own accept lets child processes inherit the connection, which would then outlive its end here.
std::expected<Socket, int> Server::State::accept_one(Acceptor& acceptor) {
  base::FileDescriptor accepted(::accept4(acceptor.native_handle(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
  if (!accepted) return std::unexpected(errno);
  Socket socket(executor);
  boost::system::error_code fault;
  socket.assign(acceptor.local_endpoint(fault).protocol(), accepted.get(), fault);
  if (fault) return std::unexpected(fault.value());
  static_cast<void>(accepted.release());
  return socket;
}

Task<> Server::State::serve(Socket socket) {
  if (is_stopping) co_return;
  boost::system::error_code not_tcp;
  socket.set_option(asio::ip::tcp::no_delay(true), not_tcp);
  Connection connection(std::move(socket), routes, budget, clock);
  co_await connection.run();
}

Task<> Server::State::cancel_after(std::chrono::nanoseconds grace) {
  co_await clock.sleep(grace);
  serving.cancel();
}

Server::Server(asio::any_io_executor executor, std::vector<Route> routes, audio_common::Clock& clock)
    : state_(std::make_unique<State>(std::move(executor), std::move(routes), clock)) {
  set_up_heap();
  state_->listening.spawn(state_->budget.trim.run());
  note_use();  // by the service's start
  state_->listening.spawn(state_->budget.end_silent_clients());
}

Server::~Server() = default;

std::expected<void, std::string> Server::listen(const ListenAddress& address) {
  auto acceptor = std::visit([&](const auto& a) { return state_->open(a); }, address);
  if (!acceptor) return std::unexpected(std::move(acceptor.error()));
  state_->listening.spawn(state_->accept(std::move(*acceptor)));
  return {};
}

std::string Server::tcp_address() const { return state_->tcp_address; }

void Server::note_use() { state_->budget.trim.note_use(); }

Task<> Server::stop(std::chrono::nanoseconds grace) {
  state_->is_stopping = true;
  co_await state_->listening.stop();
  for (Budget::Client* client : state_->budget.clients()) client->finish();
  state_->listening.spawn(state_->cancel_after(grace));
  co_await state_->serving.wait();
  co_await state_->listening.stop();
}

}  // namespace http
