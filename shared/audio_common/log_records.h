// Where the log goes after init_record_logging: the journal's own socket, or standard error. Any thread may write.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "audio_common/datagram.h"
#include "audio_common/logging.h"

namespace audio_common {

class LogRecords {
 public:
  explicit LogRecords(std::string_view syslog_identifier,
                      std::string_view journal_socket = "/run/systemd/journal/socket");
  // A record that the journal doesn't take goes to standard error.
  void write(Level level, std::string_view target, std::string_view text) const;

 private:
  std::string identifier_;
  std::optional<DatagramSender> journal_;  // where standard error is its stream
};

}  // namespace audio_common
