// A serial link that carries frames. It is always read, into a bounded buffer from which its one user takes messages:
// first the bootloader's client, then the application's.
#pragma once

#include "dovedez/protocol/frame.h"
#include "dovedez/runtime.h"
#include "dovedez/utils/serial_link.h"

namespace dovedez::protocol {

class Link {
 public:
  static Link& start(Runtime& runtime, utils::SerialLink serial);
  Link(const asio::any_io_executor& executor, utils::SerialLink serial);

  // Frames the payload, and ends when the driver has taken all of it.
  Task<std::expected<void, std::error_code>> send_message(std::string payload);

  std::string& received() { return received_; }  // for next_message
  // Once reading has ended: the port's failure, or no error at the end of the stream.
  const std::optional<std::error_code>& ended() const { return ended_; }
  // Woken by both. The user may have its other sources wake it too.
  Wakeup& wakeup() { return wakeup_; }

 private:
  Task<> read();

  utils::SerialLink::Halves halves_;
  std::string received_;
  std::optional<std::error_code> ended_;
  Wakeup wakeup_;
};

}  // namespace dovedez::protocol
