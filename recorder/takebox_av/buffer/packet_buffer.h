// The pre-buffer between the readers' threads, which push, and the recording thread, which pops in the order of the
// decoding times. It keeps what was heard before the trigger, lines the streams up and stays below a byte limit, always
// by whole groups of pictures. Owned by the program; any thread may call. Times are microseconds.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <cstdlib>
#include <deque>
#include <expected>
#include <limits>
#include <mutex>
#include <optional>
#include <vector>

#include "recorder/readers/readerkit/packet.h"
#include "recorder/takebox_av/buffer/memory_control.h"

namespace recorder {
// Between two packets, if the wall clock was so far ahead of their time stamps.
inline bool clock_was_set(std::int64_t ahead, std::int64_t ahead_later) {
  return std::abs(ahead - ahead_later) > 5'000'000;
}
}  // namespace recorder

struct recording_packet_buffer {
 public:
  using Packet = recorder::Packet;
  enum class NoPacket { EndOfStream, Woken, TimedOut };

  // `memory` may be null; else its maximum replaces `max_size`.
  recording_packet_buffer(std::int64_t pre_duration, std::int64_t max_size, int stream_count, bool pre_buffering,
                          rec_mem_ctrl* memory);

  void set_max_streams(int count);  // before packets flow
  void set_max_size(std::int64_t bytes) { max_size_ = bytes; }
  void starting_recording();

  void push(Packet packet, int stream);  // no packet: the stream has ended

  // Waits until a packet is due. Once the patience has run out, those that wait for a silent stream are handed out
  // too, and the pop times out when they are gone.
  std::expected<Packet, NoPacket> pop(std::optional<std::chrono::milliseconds> patience = {});
  void wake();  // ends the pop that waits, or else the next one that would

  recorder::BufferFigures figures() const;
  std::int64_t extra_wait() const;
  bool received_eos() const { return eos_; }

 private:
  struct Stream {
    std::deque<Packet> queue;  // an empty entry marks the end
    std::int64_t duration = 0, dts_offset = 0, pts_offset = 0;

    const AVPacket* first() const { return queue.empty() ? nullptr : queue.front().get(); }
    std::size_t first_group_size() const;  // up to the next key frame or mark
    void follow_clock();                   // dates all packets by the newest one, if the clock was set since they came
  };

  // With the lock held.
  bool accept(Packet& packet, int index);
  void end(Stream& stream);
  void line_up();
  void trim_to_duration(Stream& stream);
  void trim_to_size();
  void drop_first_group(Stream& stream);
  Packet take_first(Stream& stream);
  Stream* next_due(bool overdue);
  std::int64_t longest_duration() const;
  recorder::BufferFigures locked_figures() const;

  void report(const recorder::BufferFigures& figures);  // without the lock

  const std::int64_t pre_duration_, target_duration_;
  rec_mem_ctrl* const memory_;
  std::atomic<std::int64_t> max_size_;
  std::atomic<bool> eos_ = false;

  mutable std::mutex lock_;
  std::condition_variable changed_;
  std::deque<Stream> streams_;
  std::int64_t total_size_ = 0;
  std::int64_t last_dts_ = std::numeric_limits<std::int64_t>::min();  // the largest that was handed out
  std::int64_t extra_wait_ = 0;  // a stream that starts only with the start signal is given this much more time
  std::chrono::steady_clock::time_point last_pop_time_;
  std::chrono::steady_clock::time_point last_wait_;  // the popping thread's own
  bool pre_buffering_, aligned_ = false, size_warned_ = false, woken_ = false, overdue_ = false;
};

namespace recorder {
using PacketBuffer = recording_packet_buffer;
}
