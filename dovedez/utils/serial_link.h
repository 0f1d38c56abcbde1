// The serial line of the I/O port: one tty, or one for each direction.
#pragma once

#include <boost/asio/posix/stream_descriptor.hpp>
#include <expected>
#include <system_error>

#include "base/file_descriptor.h"
#include "dovedez/runtime.h"

namespace dovedez::utils {

inline constexpr std::uint32_t default_baud_rate = 9600;

class SerialLink {
 public:
  struct Halves {
    asio::posix::stream_descriptor read, write;
  };

  explicit SerialLink(base::FileDescriptor tty) : rx_(std::move(tty)) {}
  SerialLink(base::FileDescriptor rx, base::FileDescriptor tx) : rx_(std::move(rx)), tx_(std::move(tx)) {}

  std::expected<void, std::error_code> flush();    // discards what waits, in both directions
  std::optional<std::uint32_t> baud_rate() const;  // two ttys that disagree are a stop
  Halves split(const asio::any_io_executor& executor) &&;

 private:
  base::FileDescriptor rx_, tx_;  // a single tty has no tx
};

bool serial_over_io_supported();

// These log what they can't open.
base::FileDescriptor open_tty(const char* path, std::uint32_t baud_rate);
std::optional<SerialLink> open_serial_link(std::uint32_t baud_rate);
Task<std::optional<SerialLink>> wait_for_serial_link(Clock& clock, std::uint32_t baud_rate);  // some 50 s at most
// Where the tty isn't there yet, has the detect personality switch the port to "prod_test".
Task<std::optional<SerialLink>> enable_prod_test_mode(Clock& clock, std::uint32_t baud_rate);

// The two ends of a raw pseudo-terminal; a failure is a stop.
std::pair<base::FileDescriptor, base::FileDescriptor> open_pseudo_terminal();

}  // namespace dovedez::utils
