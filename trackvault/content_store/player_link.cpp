#include "trackvault/content_store/player_link.h"

#include <boost/asio/redirect_error.hpp>

#include "audio_common/logging.h"
#include "audio_common/race.h"

namespace trackvault::content_store {

namespace asio = audio_common::asio;
namespace log = audio_common::log;

namespace {

constexpr std::string_view log_target = "trackvault::player_separate_process";
constexpr std::chrono::seconds pause_after_failed_accept{1};

}  // namespace

std::expected<void, std::string> PlayerLink::listen(const std::string& path) {
  ::unlink(path.c_str());
  boost::system::error_code error;
  listener_.open(Protocol(), error);
  if (!error) listener_.bind(Protocol::endpoint(path), error);
  if (!error) listener_.listen(1024, error);
  if (error) return std::unexpected(fmt::format("{}: {}", path, error.message()));
  return {};
}

Task<> PlayerLink::run() {
  for (;;) {
    boost::system::error_code failed;
    auto accepted = co_await listener_.async_accept(asio::redirect_error(asio::use_awaitable, failed));
    if (!failed) {
      log::info(log_target, "Player connected");
      connections_.spawn(serve_connection(std::move(accepted)));
      continue;
    }
    if (failed == asio::error::operation_aborted) co_return;
    log::warn(log_target, "Accepting a player failed: {}. Going on in a second.", failed.message());
    co_await clock_.sleep(pause_after_failed_accept);
  }
}

Task<> PlayerLink::serve_connection(audio_common::Stream stream) {
  const auto executor = co_await asio::this_coro::executor;
  const auto link = std::make_shared<rpc::RpcTransport>(executor, std::move(stream));
  std::vector<Task<>> loops;
  loops.push_back(link->run());
  loops.push_back(serve_requests(link));
  co_await audio_common::race(std::move(loops));
  if (link->end()->kind == rpc::RpcError::Kind::RecvNone) {
    log::info(log_target, "RPC channel shut down, likely due to shutdown.");
  } else {
    log::error(log_target, "Transport protocol or I/O error. {} Kill transport. Player should reconnect.",
               debug_text(*link->end()));
  }
}

Task<> PlayerLink::serve_requests(std::shared_ptr<rpc::RpcTransport> link) {
  std::optional<std::string> player;
  while (const auto request = co_await link->next_request()) {
    auto message = request->as<PlayerToManagerRequest>();
    if (!message) {
      const std::string text = "route macro error receiving request " + debug_text(message.error());
      static_cast<void>(link->respond_with_error(*request, text));  // a broken link shows at the next request
      continue;
    }
    const auto* name = std::get_if<DizoSourceName>(&*message);
    if (player.has_value() == (name != nullptr)) {
      log::error(log_target, "A player named itself twice, or not at first. Closing the connection.");
      co_return;
    }
    if (name) {
      player = name->name;
      store_.on_player_handshake(*player, link);
    } else if (auto* event = std::get_if<TKPlayerEvent>(&*message)) {
      store_.on_player_event(*player, std::move(*event));
    } else {
      static_cast<void>(link->respond(*request, store_.get_next_for_player(*player)));
      continue;
    }
    static_cast<void>(link->acknowledge(*request));
  }
}

}  // namespace trackvault::content_store
