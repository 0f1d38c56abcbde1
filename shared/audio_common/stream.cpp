#include "audio_common/stream.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/local/stream_protocol.hpp>

namespace audio_common {

Task<std::expected<Stream, std::string>> connect_unix(std::string path) {
  using Local = asio::local::stream_protocol;
  Local::endpoint endpoint;
  try {
    endpoint.path(path);
  } catch (const boost::system::system_error& too_long) {
    co_return std::unexpected(too_long.code().message());
  }
  const auto executor = co_await asio::this_coro::executor;
  Local::socket socket(executor);
  const auto [error] = co_await socket.async_connect(endpoint, asio::as_tuple(asio::use_awaitable));
  if (error) co_return std::unexpected(error.message());
  co_return Stream(std::move(socket));
}

}  // namespace audio_common
