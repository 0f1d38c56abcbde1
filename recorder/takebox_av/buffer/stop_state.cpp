#include "recorder/takebox_av/buffer/stop_state.h"

#include <atomic>
#include <bit>

#include "recorder/takebox_av/buffer/packet_buffer.h"
#include "recorder/takebox_av/common/log.h"

namespace recorder {
namespace {

using Phase = StopState::Phase;

struct Word {
  std::uint32_t requested, mode;
};

Phase phase_of(std::uint64_t bits) {
  const auto [requested, mode] = std::bit_cast<Word>(bits);
  if (!requested) return Phase::Running;
  return mode == STOP_MODE_POST_DURATION ? Phase::AfterPostDuration
         : mode == STOP_MODE_NOW         ? Phase::Now
                                         : Phase::Aborting;
}

std::uint64_t bits_of(Phase stopping) {
  return std::bit_cast<std::uint64_t>(Word{1, static_cast<std::uint32_t>(stopping) - 1});
}

}  // namespace

Phase StopState::phase() const { return phase_of(std::atomic_ref(parameters_.stop_word)); }

bool StopState::is_over() const {
  const Phase now = phase();
  return now == Phase::AfterPostDuration ? std::atomic_ref(parameters_.stop_delay_us) <= 0 : now != Phase::Running;
}

bool StopState::pre_buffering() const { return std::atomic_ref(parameters_.pre_buffering); }

std::optional<std::chrono::milliseconds> StopState::patience() const {
  constexpr std::chrono::milliseconds to_finish = std::chrono::seconds(10);
  const Phase now = phase();
  if (now == Phase::Running) return std::nullopt;
  return now == Phase::AfterPostDuration ? to_finish + std::chrono::milliseconds(parameters_.post_duration_ms)
                                         : to_finish;
}

void StopState::stop_with_post_duration() {
  if (tighten(Phase::AfterPostDuration)) log_info("Stopping with post duration {} ms", parameters_.post_duration_ms);
}

void StopState::stop_without_post_duration() {
  if (!tighten(Phase::Now)) return;
  log_info("Stopping without post duration");
  tell_output();
}

void StopState::abort() {
  if (!tighten(Phase::Aborting)) return;
  log_info("Aborting immediately");
  tell_output();
}

void StopState::stop_for_output(std::uint32_t kind) {
  switch (kind) {
    case STOP_MODE_POST_DURATION:
      if (!tighten(Phase::AfterPostDuration)) return;
      return log_info("Got stop for stopping with post duration {} ms", parameters_.post_duration_ms);
    case STOP_MODE_NOW:
      if (!tighten(Phase::Now)) return;
      return log_info("Got stop for stopping without post duration");
    case STOP_MODE_ABORT:
      if (!tighten(Phase::Aborting)) return;
      return log_info("Got stop due to error, aborting recording");
    default:
      return set(Phase::Aborting);
  }
}

bool StopState::end_pre_buffering() {
  if (!pre_buffering()) return false;
  parameters_.packet_buffer->starting_recording();
  std::atomic_ref(parameters_.pre_buffering) = 0;
  return true;
}

void StopState::start() {
  if (parameters_.stop_on_start) {
    log_info("Starting recording with post duration");
    return set(Phase::AfterPostDuration);
  }
  const std::atomic_ref word(parameters_.stop_word);
  std::uint64_t before = word;
  do {
    if (phase_of(before) == Phase::Running) return log_info("Starting recording");
    if (phase_of(before) == Phase::Aborting) return log_info("Don't start recording again because of abort.");
  } while (!word.compare_exchange_weak(before, 0));
  log_info("Stop cancelled.");
  wake();  // it is to wait without a limit again
}

void StopState::link_failed() { set(Phase::Now); }
void StopState::recording_failed() { set(Phase::Aborting); }

void StopState::count_down(std::int64_t recorded_us) {
  if (phase() == Phase::AfterPostDuration) std::atomic_ref(parameters_.stop_delay_us) -= recorded_us;
}

void StopState::streams_ended() { tighten(Phase::Now); }

bool StopState::tighten(Phase phase) {
  const std::atomic_ref word(parameters_.stop_word);
  std::uint64_t before = word;
  do {
    if (phase_of(before) >= phase) return false;
    if (phase == Phase::AfterPostDuration) set_delay(phase);  // first: whoever sees the phase looks at the delay
  } while (!word.compare_exchange_weak(before, bits_of(phase)));
  if (phase != Phase::AfterPostDuration) set_delay(phase);
  wake();
  return true;
}

void StopState::set(Phase phase) {
  if (phase == Phase::AfterPostDuration) set_delay(phase);
  std::atomic_ref(parameters_.stop_word) = bits_of(phase);
  wake();
}

void StopState::set_delay(Phase phase) {
  const PacketBuffer* buffer = parameters_.packet_buffer;
  const std::int64_t buffered = buffer && phase != Phase::Aborting ? buffer->figures().duration_us : 0;
  const std::int64_t post = phase == Phase::AfterPostDuration ? parameters_.post_duration_ms * std::int64_t{1000} : 0;
  std::atomic_ref(parameters_.stop_delay_us) = buffered + post;
}

void StopState::wake() const {
  if (parameters_.packet_buffer) parameters_.packet_buffer->wake();
}

void StopState::tell_output() const {
  const output_interface* output = std::atomic_ref(parameters_.output);  // a reader may run before it is there
  if (output && output->stop_callback) output->stop_callback(output->stop_context);
}

}  // namespace recorder
