#include "dovedez/protocol/link.h"

#include <boost/asio/redirect_error.hpp>
#include <boost/asio/write.hpp>

namespace dovedez::protocol {

Link& Link::start(Runtime& runtime, utils::SerialLink serial) {
  Link& link = runtime.make<Link>(runtime.executor(), std::move(serial));
  runtime.spawn(link.read());
  return link;
}

Link::Link(const asio::any_io_executor& executor, utils::SerialLink serial)
    : halves_(std::move(serial).split(executor)), wakeup_(executor) {}

Task<std::expected<void, std::error_code>> Link::send_message(std::string payload) {
  std::string frame;
  encode_frame(payload, frame);
  boost::system::error_code error;
  co_await asio::async_write(halves_.write, asio::buffer(frame), asio::redirect_error(asio::use_awaitable, error));
  if (error == asio::error::operation_aborted) throw boost::system::system_error(error);
  if (error) co_return std::unexpected(std::error_code(error.value(), std::generic_category()));
  co_return std::expected<void, std::error_code>();
}

Task<> Link::read() {
  std::array<char, 1024> bytes;
  while (!ended_) {
    boost::system::error_code error;
    const std::size_t size =
        co_await halves_.read.async_read_some(asio::buffer(bytes), asio::redirect_error(asio::use_awaitable, error));
    if (error == asio::error::operation_aborted) co_return;
    // So much piles up only while the user pauses, and is noise then.
    if (received_.size() > 2 * longest_frame) received_.clear();
    received_.append(bytes.data(), size);
    if (error) ended_.emplace(error == asio::error::eof ? 0 : error.value(), std::generic_category());
    wakeup_.notify_one();
  }
}

}  // namespace dovedez::protocol
