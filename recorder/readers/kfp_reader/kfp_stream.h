// One audio track of the audio daemon, pulled packet by packet into the recording cache. Owned by the reader's record;
// opened by the main thread, and then the read thread's.
#pragma once

#include <cstdint>
#include <optional>

#include "recorder/readers/kfp_reader/caps.h"
#include "recorder/readers/kfp_reader/daemon_socket.h"
#include "recorder/readers/kfp_reader/packet_slots.h"
#include "recorder/readers/readerkit/packet.h"

namespace recorder::kfp {

class Stream {
 public:
  // Gives up after 10 s; a pull, when `stopped` says so.
  static Result<Stream> open(const char* socket_path, std::string_view options, DaemonSocket::GiveUp stopped);

  const Settings& settings() const { return settings_; }

  // A packet's duration is known only from its successor, so they leave one behind, and the last one never does.
  Result<Packet> next(PacketSlots& slots);

 private:
  explicit Stream(DaemonSocket socket) : socket_(std::move(socket)) {}
  Result<std::string> request_track(std::string_view options);
  Result<Packet> pull(PacketSlots& slots);
  std::int64_t wall_clock_at(std::int64_t monotonic_us);

  DaemonSocket socket_;
  Settings settings_;
  Packet held_packet_;
  std::optional<std::int64_t> clock_offset_us_;  // the wall clock less the monotonic one
  std::int64_t sampled_us_ = 0;                  // on the monotonic one
};

}  // namespace recorder::kfp
