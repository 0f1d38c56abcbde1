#include "recorder/takebox_av/buffer/packet_buffer.h"

#include <algorithm>
#include <ranges>
#include <thread>
#include <utility>

#include "recorder/takebox_av/common/log.h"

using namespace recorder;
using std::chrono::steady_clock;

namespace {

constexpr std::int64_t shortest_target = 6'000'000;
constexpr std::chrono::milliseconds shortest_wait{5};
constexpr std::int64_t too_late = 30'000'000;

}  // namespace

std::size_t PacketBuffer::Stream::first_group_size() const {
  const auto ends_group = [](const Packet& entry) { return !entry || is_key_frame(*entry); };
  return first() ? std::find_if(queue.begin() + 1, queue.end(), ends_group) - queue.begin() : 0;
}

void PacketBuffer::Stream::follow_clock() {
  std::optional<std::int64_t> ahead;
  for (const Packet& packet : queue | std::views::reverse) {
    if (!packet || packet->pos <= 0) continue;
    if (!ahead) ahead = packet->pos - packet->dts;
    if (clock_was_set(packet->pos - packet->dts, *ahead)) packet->pos = packet->dts + *ahead;
  }
}

PacketBuffer::recording_packet_buffer(std::int64_t pre_duration, std::int64_t max_size, int stream_count,
                                      bool pre_buffering, MemoryControl* memory)
    : pre_duration_(pre_duration),
      target_duration_(std::max(pre_duration, shortest_target)),
      memory_(memory),
      max_size_(max_size),
      pre_buffering_(pre_buffering) {
  if (stream_count > 10) log_warning("Suspiciously many streams {}", stream_count);
  set_max_streams(stream_count);
  report(figures());
}

void PacketBuffer::set_max_streams(int count) {
  std::lock_guard guard(lock_);
  streams_.clear();
  streams_.resize(std::max(count, 0));
  total_size_ = 0;
  aligned_ = count < 2;
}

void PacketBuffer::starting_recording() {
  std::lock_guard guard(lock_);
  // Else the recording would begin with the old date, and end before the trigger, where the clock was set.
  for (Stream& stream : streams_) stream.follow_clock();
  extra_wait_ = target_duration_;
  last_pop_time_ = steady_clock::now();
  pre_buffering_ = false;
}

void PacketBuffer::push(Packet packet, int stream) {
  std::unique_lock guard(lock_);
  const bool accepted = accept(packet, stream);
  const BufferFigures now = locked_figures();
  guard.unlock();
  changed_.notify_one();
  if (accepted) report(now);
}

bool PacketBuffer::accept(Packet& packet, int index) {
  if (index < 0 || std::cmp_greater_equal(index, streams_.size())) return false;
  Stream& stream = streams_[index];
  if (!packet) {
    end(stream);
    return false;
  }
  g_assert(packet->stream_index == index);
  if (pre_buffering_ && stream.queue.empty() && !is_key_frame(*packet)) return false;

  packet->dts += stream.dts_offset;
  packet->pts += stream.pts_offset;
  if (packet->dts < last_dts_) {
    const bool ending = packet->dts + too_late < last_dts_;
    log_warning("{} late packet in stream {}, dts {} < last sent {}", ending ? "Ending due to too" : "Discarding",
                index, packet->dts, last_dts_);
    if (ending) end(stream);
    return false;
  }

  total_size_ += packet->size;
  stream.duration += packet->duration;
  stream.queue.push_back(std::move(packet));
  if (!aligned_) line_up();
  // Once the recording runs, whatever waits here belongs to it, however long the output takes.
  if (pre_buffering_) trim_to_duration(stream);
  trim_to_size();
  return true;
}

void PacketBuffer::end(Stream& stream) {
  eos_ = true;
  stream.queue.emplace_back();
}

// Puts every stream on the time line of stream 0, where its wall-clock time says.
void PacketBuffer::line_up() {
  if (!std::ranges::all_of(streams_, &Stream::first)) return;
  aligned_ = true;
  const AVPacket& reference = *streams_.front().first();
  if (reference.pos <= 0) return;
  for (auto stream = streams_.begin() + 1; stream != streams_.end(); ++stream) {
    const AVPacket& first = *stream->first();
    if (first.pos <= 0) continue;
    stream->dts_offset = (first.pos - reference.pos) - (first.dts - reference.dts);
    stream->pts_offset = (first.pos - reference.pos) - (first.pts - reference.pts);
    for (const Packet& packet : stream->queue) {
      if (!packet) break;
      packet->dts += stream->dts_offset;
      packet->pts += stream->pts_offset;
    }
  }
}

void PacketBuffer::trim_to_duration(Stream& stream) {
  while (stream.first() && stream.queue.size() >= 2 && stream.duration > target_duration_) {
    std::int64_t rest = stream.duration;
    for (std::size_t i = stream.first_group_size(); i-- > 0;) rest -= stream.queue[i]->duration;
    const auto is_behind = [&](const Stream& other) {
      return other.first() && other.first()->dts < stream.first()->dts;
    };
    if (rest <= pre_duration_ || std::ranges::any_of(streams_, is_behind)) return;
    drop_first_group(stream);
  }
}

void PacketBuffer::trim_to_size() {
  const std::int64_t max_size = max_size_;
  while (total_size_ > max_size) {
    Stream& stream = *std::ranges::max_element(streams_, {}, &Stream::duration);
    if (stream.duration < pre_duration_ && !std::exchange(size_warned_, true)) {
      log_info("Max buffer size ({} bytes) reached, could not reach pre-buffer duration ({} s)", max_size,
               pre_duration_ / 1'000'000);
    }
    if (!stream.first()) return;
    // A whole group must remain, and what came before the first key frame is none.
    int key_frames = 0;
    for (auto entry = stream.queue.begin(); entry != stream.queue.end() && *entry && key_frames < 2; ++entry) {
      key_frames += is_key_frame(**entry);
    }
    if (key_frames < 2 && max_size > 0) return;
    drop_first_group(stream);
  }
}

void PacketBuffer::drop_first_group(Stream& stream) {
  for (std::size_t left = stream.first_group_size(); left > 0; --left) take_first(stream);
}

Packet PacketBuffer::take_first(Stream& stream) {
  Packet packet = std::move(stream.queue.front());
  stream.queue.pop_front();
  if (packet) {
    total_size_ -= packet->size;
    stream.duration -= packet->duration;
  }
  return packet;
}

PacketBuffer::Stream* PacketBuffer::next_due(bool overdue) {
  Stream* earliest = nullptr;
  bool all_have_entries = true;
  for (Stream& stream : streams_) {
    if (stream.queue.empty()) {
      all_have_entries = false;
    } else if (!stream.first()) {
      return &stream;
    } else if (!earliest || stream.first()->dts < earliest->first()->dts) {
      earliest = &stream;
    }
  }
  const bool due = all_have_entries || overdue || longest_duration() >= target_duration_ * 4 / 5 + extra_wait_;
  return due ? earliest : nullptr;
}

std::expected<Packet, PacketBuffer::NoPacket> PacketBuffer::pop(std::optional<std::chrono::milliseconds> patience) {
  std::unique_lock guard(lock_);
  Stream* stream = nullptr;
  const auto ready = [&] { return (stream = next_due(false)) || woken_; };
  if (!ready()) {
    // Packets that come in a flood are let gather: a wake-up for each would cost more than writing it.
    guard.unlock();
    std::this_thread::sleep_until(last_wait_ + shortest_wait);
    guard.lock();
    last_wait_ = steady_clock::now();
  }
  if (patience) {
    overdue_ = !changed_.wait_for(guard, overdue_ ? patience->zero() : *patience, ready);
  } else {
    changed_.wait(guard, ready);
    overdue_ = false;
  }
  if (overdue_) stream = next_due(true);
  if (!stream) return std::unexpected(std::exchange(woken_, false) ? NoPacket::Woken : NoPacket::TimedOut);

  if (extra_wait_ > 0) {
    const auto now = steady_clock::now();
    const auto passed = std::chrono::round<std::chrono::microseconds>(now - std::exchange(last_pop_time_, now));
    extra_wait_ = std::max<std::int64_t>(0, extra_wait_ - passed.count());
  }
  Packet packet = take_first(*stream);
  if (!packet) return std::unexpected(NoPacket::EndOfStream);
  last_dts_ = std::max(last_dts_, packet->dts);
  const BufferFigures now = locked_figures();
  guard.unlock();
  report(now);
  return packet;
}

void PacketBuffer::wake() {
  std::lock_guard guard(lock_);
  woken_ = true;
  changed_.notify_one();
}

std::int64_t PacketBuffer::longest_duration() const {
  return streams_.empty() ? 0 : std::ranges::max_element(streams_, {}, &Stream::duration)->duration;
}

BufferFigures PacketBuffer::locked_figures() const {
  return {total_size_, target_duration_, longest_duration(), pre_buffering_};
}

BufferFigures PacketBuffer::figures() const {
  std::lock_guard guard(lock_);
  return locked_figures();
}

std::int64_t PacketBuffer::extra_wait() const {
  std::lock_guard guard(lock_);
  return extra_wait_;
}

void PacketBuffer::report(const BufferFigures& figures) {
  if (!memory_) return;
  if (auto sent = memory_->update_buffer_values(figures); !sent) {
    log_warning("Failed to send memory update {}", sent.error().message);
  }
  max_size_ = memory_->maximum();
}
