#include "dovedez/utils/serial_link.h"

#include <cstring>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <termios.h>

#include "audio_common/child_process.h"
#include "dovedez/utils/baud_rate.h"

namespace dovedez::utils {

namespace {

constexpr std::string_view log_target = "dovedez::utils";
constexpr int open_flags = O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC;

std::unexpected<std::string> last_error() { return std::unexpected<std::string>(std::strerror(errno)); }

// Raw, 8N1, without flow control.
std::expected<void, std::string> configure(int tty, std::uint32_t baud_rate) {
  termios wanted, applied;
  if (::tcgetattr(tty, &wanted) != 0) return last_error();
  wanted.c_cflag |= CREAD | CLOCAL;
  ::cfmakeraw(&wanted);
  if (::tcsetattr(tty, TCSANOW, &wanted) != 0 || ::tcgetattr(tty, &applied) != 0) return last_error();
  if (applied.c_iflag != wanted.c_iflag || applied.c_oflag != wanted.c_oflag || applied.c_lflag != wanted.c_lflag ||
      applied.c_cflag != wanted.c_cflag)
    return std::unexpected("Settings did not apply correctly");

  wanted.c_cflag = (wanted.c_cflag & ~(CSIZE | PARENB | PARODD | CSTOPB | CRTSCTS)) | CS8;
  wanted.c_iflag = (wanted.c_iflag & ~(INPCK | IXON | IXOFF)) | IGNPAR;
  if (::tcsetattr(tty, TCSANOW, &wanted) != 0 || !set_baud_rate(tty, baud_rate)) return last_error();

  // A pseudo-terminal has no such line.
  const int dtr = TIOCM_DTR;
  if (baud_rate != 0 && ::ioctl(tty, TIOCMBIS, &dtr) != 0 && errno != ENOTTY) return last_error();
  return {};
}

}  // namespace

std::expected<void, std::error_code> SerialLink::flush() {
  if (::tcflush(rx_.get(), TCIOFLUSH) != 0 || (tx_ && ::tcflush(tx_.get(), TCIOFLUSH) != 0))
    return std::unexpected(std::error_code(errno, std::generic_category()));
  return {};
}

std::optional<std::uint32_t> SerialLink::baud_rate() const {
  const auto rate = baud_rate_of(rx_.get());
  if (tx_ && baud_rate_of(tx_.get()) != rate) stop("Baud rates for read and write does not match!");
  return rate;
}

SerialLink::Halves SerialLink::split(const asio::any_io_executor& executor) && {
  if (!tx_) tx_ = base::FileDescriptor(::fcntl(rx_.get(), F_DUPFD_CLOEXEC, 0));
  if (!tx_) stop("Could not split the serial link", std::strerror(errno));
  return {{executor, rx_.release()}, {executor, tx_.release()}};
}

bool serial_over_io_supported() {
  struct stat status;
  return ::stat("/lib/firmware/overlay-uart.dtb", &status) == 0;
}

base::FileDescriptor open_tty(const char* path, std::uint32_t baud_rate) {
  base::FileDescriptor tty(::open(path, open_flags));
  const auto ready = tty && ::ioctl(tty.get(), TIOCEXCL) == 0 ? configure(tty.get(), baud_rate) : last_error();
  if (ready) return tty;
  log::error(log_target, "Could not open {}: {}", path, ready.error());
  return {};
}

std::optional<SerialLink> open_serial_link(std::uint32_t baud_rate) {
  if (auto tty = open_tty("/dev/tty-io", baud_rate)) return SerialLink(std::move(tty));
  auto rx = open_tty("/dev/tty-io-rx", baud_rate);
  if (!rx) return std::nullopt;
  auto tx = open_tty("/dev/tty-io-tx", baud_rate);
  if (!tx) return std::nullopt;
  return SerialLink(std::move(rx), std::move(tx));
}

Task<std::optional<SerialLink>> wait_for_serial_link(Clock& clock, std::uint32_t baud_rate) {
  for (int attempt = 1;; ++attempt) {
    auto link = open_serial_link(baud_rate);
    if (link || attempt == 500) co_return link;
    co_await clock.sleep(100ms);
  }
}

Task<std::optional<SerialLink>> enable_prod_test_mode(Clock& clock, std::uint32_t baud_rate) {
  if (auto link = open_serial_link(baud_rate)) co_return link;
  const auto executor = co_await asio::this_coro::executor;
  const auto busctl = audio_common::ChildProcess::start(
      executor, {"/usr/bin/busctl", "--system", "set-property", "com.dizo.Rerovovazo1", "/com/dizo/Zeva1/Control",
                 "com.dizo.Zeva1.Control", "Mode", "s", "prod_test"});
  if (!busctl) stop("failed to spawn busctl", busctl.error().message());
  const auto ended = co_await (*busctl)->output();
  if (!ended) stop("failed to enable prod_test mode using busctl", ended.error().message());
  co_return co_await wait_for_serial_link(clock, baud_rate);
}

std::pair<base::FileDescriptor, base::FileDescriptor> open_pseudo_terminal() {
  constexpr std::string_view failure = "Could not open a pseudo-terminal";
  base::FileDescriptor master(::posix_openpt(open_flags));
  if (!master || ::unlockpt(master.get()) != 0) stop(failure, std::strerror(errno));
  base::FileDescriptor slave(::ioctl(master.get(), TIOCGPTPEER, open_flags));
  const auto ready = slave ? configure(slave.get(), default_baud_rate) : last_error();
  if (!ready) stop(failure, ready.error());
  return {std::move(master), std::move(slave)};
}

}  // namespace dovedez::utils
