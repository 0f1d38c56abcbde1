#include "dovedez/main/personalities.h"

#include <boost/asio/io_context.hpp>

#include "dovedez/client/loader.h"

namespace dovedez::main {

namespace {

Task<int> run_system_bootloader(Runtime& runtime, const Options& options) {
  log::info(log_target, "Jump to internal system bootloader");
  auto serial = open_port(options.baud_rate);
  if (!serial) co_return 1;
  const auto link = client::loader::open_link(runtime, std::move(*serial));
  const auto reset = co_await client::loader::reset_accessory(link);
  if (!reset) stop("Could not reset the volume controller", reset.error().text());
  const auto jumped = co_await client::loader::jump_to_system_bootloader(link);
  if (!jumped) stop("jump to system memory should be possible", jumped.error().text());
  log::info(log_target, "The device should now have entered the internal bootloader.");
  co_return 0;
}

Task<int> link_appears(Task<std::optional<utils::SerialLink>> wait, std::string_view failure) {
  const auto serial = co_await std::move(wait);
  if (!serial) log::error(log_target, "{}", failure);
  co_return serial ? 0 : 1;
}

Task<int> run_enable_prod_test(Runtime& runtime, const Options&) {
  return link_appears(utils::enable_prod_test_mode(runtime.clock(), utils::default_baud_rate),
                      "Could not enable prod_test mode");
}

Task<int> run_wait_for_tty(Runtime& runtime, const Options&) {
  return link_appears(utils::wait_for_serial_link(runtime.clock(), utils::default_baud_rate),
                      "Timeout while waiting for tty to show up");
}

struct Personality {
  Task<int> (*run)(Runtime&, const Options&);
  bool needs_serial;  // the test needs it too, and says so among its results
};
// By Command.
constexpr Personality personalities[] = {
    {run_client, true},  {run_loopback, false},        {run_test, false},        {run_system_bootloader, true},
    {run_detect, false}, {run_enable_prod_test, true}, {run_wait_for_tty, true},
};

Task<int> main_task(Runtime& runtime, const Options& options) {
  if (!options.command) stop("not implemented");
  const Personality& personality = personalities[std::size_t(*options.command)];
  if (personality.needs_serial && !utils::serial_over_io_supported()) {
    log::error(log_target, "Refusing to start on a device without support for serial over I/O");
    co_return 1;
  }
  const int status = co_await personality.run(runtime, options);
  co_await runtime.end_tasks();
  co_return status;
}

}  // namespace

int block_on(const Options& options) {
  asio::io_context io(1);
  std::optional<Runtime> runtime;
  try {
    runtime.emplace(io.get_executor(), audio_common::system_clock());
  } catch (const boost::system::system_error& error) {
    stop("Failed building the Runtime", error.what());
  }
  int status = 1;
  asio::co_spawn(io, main_task(*runtime, options), [&](const std::exception_ptr& exception, int result) {
    if (exception) std::rethrow_exception(exception);
    status = result;
    io.stop();
  });
  io.run();
  return status;
}

std::optional<utils::SerialLink> open_port(std::uint32_t baud_rate) {
  auto serial = utils::open_serial_link(baud_rate);
  if (serial)
    flush_or_stop(*serial);
  else
    log::error(log_target, "No tty on the I/O port found, has the I/Os been released yet?");
  return serial;
}

void flush_or_stop(utils::SerialLink& serial) {
  if (const auto flushed = serial.flush(); !flushed) stop("Could not flush the serial link", flushed.error().message());
}

}  // namespace dovedez::main
