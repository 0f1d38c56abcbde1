#include "recorder/readers/kfp_reader/kfp_stream.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <glib.h>
#include <sys/socket.h>
#include <utility>

#include "base/c_function.h"
#include "base/text.h"

extern "C" {
#include <libavcodec/defs.h>
}

namespace recorder::kfp {
namespace {

constexpr std::chrono::seconds longest_opening{10};
constexpr std::uint32_t longest_caps = 64 << 10;
constexpr std::int64_t resample_period_us = 5'000'000;

struct PacketHeader {
  std::uint32_t size, unused;
  std::uint64_t time_ns;  // on the monotonic clock
  std::uint64_t unused_too;
};
static_assert(sizeof(PacketHeader) == 24);

}  // namespace

Result<Stream> Stream::open(const char* socket_path, std::string_view options, DaemonSocket::GiveUp stopped) {
  // They would end a word or the line of the request.
  if (std::ranges::any_of(options, [](char character) { return character == ' ' || g_ascii_iscntrl(character); })) {
    return failure("Invalid stream options {}.", base::quoted(options));
  }
  const auto deadline = std::chrono::steady_clock::now() + longest_opening;
  auto socket = DaemonSocket::connect(socket_path, [deadline] { return std::chrono::steady_clock::now() >= deadline; });
  if (!socket) return std::unexpected(socket.error());

  Stream stream(std::move(*socket));
  const auto caps = stream.request_track(options);
  auto settings = caps ? settings_of(caps->c_str(), options) : std::unexpected(caps.error());
  if (!settings) return std::unexpected(settings.error());
  stream.settings_ = std::move(*settings);
  stream.socket_.wait_until(std::move(stopped));
  return stream;
}

Result<std::string> Stream::request_track(std::string_view options) {
  if (auto sent = socket_.send(fmt::format("OPEN audio audio=1&{} 2 /dizo-media/media.amp/trackID=2\n", options));
      !sent) {
    return failure("Failed to send OPEN request: {}", sent.error());
  }
  char answer[16 + 1] = {};
  if (auto received = socket_.receive_all(answer, 16); !received) {
    return failure("Failed to receive OPEN response: {}", received.error());
  }
  if (std::string_view(answer) != "OK") return failure("Failed to open KFP stream: '{}'", std::string_view(answer));

  std::uint32_t size = 0;
  if (auto received = socket_.receive_all(&size, sizeof size); !received) {
    return failure("Failed to receive length of audio caps: {}", received.error());
  }
  if (size == 0 || size > longest_caps) return failure("Invalid caps length {}.", size);
  std::string caps(size, '\0');
  if (!socket_.receive_all(caps.data(), size)) return failure("Failed to receive audio caps ({} bytes).", size);
  return caps;
}

Result<Packet> Stream::next(PacketSlots& slots) {
  for (;;) {
    auto pulled = pull(slots);
    if (!pulled) return pulled;
    Packet previous = std::exchange(held_packet_, std::move(*pulled));
    if (!previous) continue;
    previous->duration = held_packet_->pts - previous->pts;
    return previous;
  }
}

Result<Packet> Stream::pull(PacketSlots& slots) {
  if (auto sent = socket_.send("PULL\n"); !sent) return failure("Failed to send PULL request: {}", sent.error());
  PacketHeader header;
  if (auto received = socket_.receive_all(&header, sizeof header); !received) {
    return failure("Failed to receive KFP header: {}", received.error());
  }

  const std::size_t padded = std::size_t{header.size} + AV_INPUT_BUFFER_PADDING_SIZE;  // muxers may read that far
  Packet packet(av_packet_alloc());
  std::uint8_t* slot = packet && header.size ? slots.take(padded) : nullptr;
  if (!slot) return failure("Failed to allocate buffer of size {}", header.size);
  packet->buf = av_buffer_create(slot, padded, base::c_function<&PacketSlots::drop>, &slots, 0);
  if (!packet->buf) {
    slots.drop(slot);
    return failure("Failed to make AVPacket reference counted.");
  }
  if (auto received = socket_.receive_all(slot, header.size, MSG_WAITALL); !received) {
    return failure("Failed to receive {} bytes of audio data: {}.", header.size, received.error());
  }

  const std::int64_t whole_us = header.time_ns / 1000;
  packet->data = slot;
  packet->size = header.size;
  packet->flags = AV_PKT_FLAG_KEY;
  packet->pts = packet->dts = whole_us + (header.time_ns % 1000 >= 500);
  packet->pos = wall_clock_at(whole_us);
  return packet;
}

// Measured again and again, since the wall clock may be set. The given time may be wrong.
std::int64_t Stream::wall_clock_at(std::int64_t monotonic_us) {
  if (!clock_offset_us_ || std::abs(monotonic_us - sampled_us_) > resample_period_us) {
    std::int64_t smallest = INT64_MAX;
    for (int sample = 0; sample < 10; ++sample) {
      const std::int64_t real = g_get_real_time();
      smallest = std::min(smallest, real - g_get_monotonic_time());
    }
    clock_offset_us_ = smallest;
    sampled_us_ = monotonic_us;
  }
  return *clock_offset_us_ + monotonic_us;
}

}  // namespace recorder::kfp
