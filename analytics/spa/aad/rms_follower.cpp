#include "analytics/spa/aad/rms_follower.h"

#include <numeric>
#include <utility>

#include "analytics/common/assertion.h"

namespace analytics::spa::aad {

namespace {

constexpr Trigger default_triggers[] = {{0.09f, 10.0f}, {0.6f, 5.0f}, {1.7f, 10.0f}, {3.14f, 11.5f}};

// Levels are linear, and full scale is 1.
constexpr float level_floor = 1e-33f;  // the background is a divisor
// In digital silence the two levels climb to the floor at different speeds, which is no sound.
constexpr float quietest_sound = 1e-20f;
constexpr float quietest_background = 1e-5f;  // that falls faster after a deep drop

// In blocks, of which 3000 make a second.
constexpr int quiet_between_candidates = 1476;
constexpr unsigned background_delay = 729;

constexpr float rise = 2.1972246f;                     // from 10 % to 90 %, in time constants: ln 9
constexpr float background_smoothing = 0.0072973263f;  // per block: such a rise in 0.1 s

}  // namespace

RmsFollower::RmsFollower(int chcount, int rate)
    : rate_(rate), block_seconds_(block_frames / static_cast<float>(rate)), candidates_(block_seconds_) {
  require(chcount >= 1, "1 <= chcount", "rms_follower_create");
  channels_.resize(chcount);
  set_time_constants(900, 22);
  update_threshold(6);
  set_triggers({});
}

void RmsFollower::set_time_constants(float long_term, float short_term) {
  const float per_block = block_seconds_ * -rise;
  alpha_ = {1 - std::exp(per_block / std::abs(long_term)), 1 - std::exp(per_block / std::abs(short_term))};
  restart();
}

void RmsFollower::update_threshold(float thr_dB) {
  require(thr_dB >= 0, "thr_dB >= 0.f", "rms_follower_update_threshold");
  const double factor = std::pow(10.0, thr_dB / -20.0);
  thr_lin_ = static_cast<float>(factor);
  thr_inv_ = static_cast<float>(1 / factor);
  if (state_ == State::running) warm_up_again();
}

void RmsFollower::set_weighting(int index) {
  if (std::exchange(weighting_index_, index) == index || (index != 0 && index != 1)) return;
  a_weighted_ = index == 0;
  if (a_weighted_) restart();
  if (state_ == State::running) warm_up_again();
}

void RmsFollower::set_hold(int blocks) { hold_ = std::clamp(blocks, 2, 999); }

void RmsFollower::set_triggers(std::span<const Trigger> triggers) {
  candidates_.set_triggers(triggers.empty() ? default_triggers : triggers);
  if (!triggers.empty()) restart();
}

void RmsFollower::suppress(double seconds) {
  const double until = static_cast<double>(block_number_) + rate_ / block_frames * seconds + 1;
  suppress_until_ = std::max(suppress_until_, static_cast<std::uint64_t>(until));
}

void RmsFollower::warm_up_again() {
  state_ = State::warming_up;
  warmup_ = rate_ / 2;
  clear_stats();
}

Block RmsFollower::block_of(std::span<const float> samples, std::size_t first_frame, std::size_t channel) const {
  return block_at(&samples[first_frame * channels_.size() + channel], channels_.size());
}

// The filters hear the run forwards and backwards, so that they meet its start without a jump; a third pass gives the
// levels their first value.
void RmsFollower::prime(std::span<const float> samples) {
  const std::size_t frames = samples.size() / channels_.size();
  for (std::size_t index = 0; Channel & channel : channels_) {
    float sum = 0;
    for (const bool backwards : {false, true, false}) {
      sum = 0;
      for (std::size_t frame = 0; frame < frames; frame += block_frames) {
        Block block = block_of(samples, backwards ? frames - block_frames - frame : frame, index);
        if (backwards) std::ranges::reverse(block);
        channel.envelope.weight(block);
        channel.envelope.follow(block);
        sum = std::accumulate(block.begin(), block.end(), sum);
      }
    }
    channel.levels.long_term = channel.levels.short_term = sum / static_cast<float>(frames);
    ++index;
  }
  long_smooth_ = combined_levels().long_term;
  long_comp_ = 0;
  over_count_ = under_count_ = hold_countdown_ = 0;
  candidates_.reset();
  suppress_until_ = 0;
  block_number_ = 1;
  warm_up_again();
}

// Three blocks later, a level is replaced by the median of itself, the next two, and the means of each pair of them.
void RmsFollower::Channel::record(unsigned position, float level) {
  past(position, 0) = level;
  const float h1 = past(position, 1), h2 = past(position, 2), h3 = past(position, 3);
  const float lower = std::min(h1, h2), upper = std::max(h1, h2);
  const float middle = std::max(lower, std::min(upper, h3)), ends = (std::min(lower, h3) + std::max(upper, h3)) / 2;
  past(position, 3) = std::max(level_floor, (middle + ends) / 2);
}

// The long-term level hears a quarter of a second late, so that a sound doesn't raise its own threshold at once. It
// falls twice as fast as it rises, and faster still after a deep drop.
void RmsFollower::Channel::smooth(unsigned position, const Levels& alpha) {
  const auto delayed = [&](unsigned blocks) { return past(position, background_delay + blocks); };
  const float late = (delayed(3) + delayed(2) + delayed(1) + delayed(0)) * 0.25f;
  const float recent = (2 * past(position, 3) + past(position, 4) + past(position, 5)) * 0.25f;
  auto& [long_term, short_term] = levels;
  float speed = late > long_term ? alpha.long_term : 2 * alpha.long_term;
  if (long_term > quietest_background && late <= 0.25f * long_term) {
    const float boost = 1 + 2 * (0.25f - late / long_term);
    speed *= (boost * boost) * (boost * boost);
  }
  long_term += speed * (late - long_term);
  short_term += alpha.short_term * (recent - short_term);
}

RmsFollower::Levels RmsFollower::combined_levels() const {
  if (channels_.size() == 1) return channels_[0].levels;
  Levels squares{};
  for (const Channel& channel : channels_) {
    squares.long_term += channel.levels.long_term * channel.levels.long_term;
    squares.short_term += channel.levels.short_term * channel.levels.short_term;
  }
  return {std::sqrt(squares.long_term), std::sqrt(squares.short_term)};
}

void RmsFollower::detect(float short_term) {
  const float norm = std::min(thr_lin_ / long_smooth_, 1e35f);
  const float ratio = short_term < quietest_sound ? 0 : norm * short_term;
  if (over_count_ > hold_) {
    under_count_ = ratio < 1 ? under_count_ + 1 : under_count_ / 4 + under_count_ / 2;
    if (under_count_ > quiet_between_candidates) over_count_ = under_count_ = 0;
  } else {
    over_count_ = ratio > 1 ? over_count_ + 1 : 0;
    if (over_count_ > hold_) {
      candidates_.start(block_number_, norm, thr_inv_ * long_smooth_);
      under_count_ = 0;
    }
  }

  while (const auto sound = candidates_.next_confirmed(block_number_)) {
    if (sound->start <= suppress_until_) continue;
    const auto age = static_cast<std::int64_t>(block_number_ - sound->start);
    hold_countdown_ = std::max(hold_countdown_, candidates_.first_trigger_blocks() + 1 + age);
    suppress_until_ = sound->last + 2 * (block_number_ - sound->last) / 3;
  }
  candidates_.add_level(block_number_, short_term);
}

void RmsFollower::run(std::span<const float> samples) {
  const std::size_t frames = samples.size() / channels_.size();
  require(frames % block_frames == 0, "frames % 16 == 0", "rms_follower_run");
  if (frames == 0) return;
  if (state_ == State::unprimed) return prime(samples);

  const bool running = state_ == State::running;
  Levels levels{};
  detected_ = false;
  for (std::size_t frame = 0; frame < frames; frame += block_frames, ++block_number_) {
    ++history_pos_;
    for (std::size_t index = 0; Channel & channel : channels_) {
      Block block = block_of(samples, frame, index++);
      if (a_weighted_) channel.envelope.weight(block);
      channel.envelope.follow(block);
      channel.record(history_pos_, Envelope::robust_level(block));
      channel.smooth(history_pos_, alpha_);
    }
    levels = combined_levels();
    const float step = background_smoothing * (levels.long_term - long_smooth_) - long_comp_, sum = long_smooth_ + step;
    long_comp_ = (sum - long_smooth_) - step;
    long_smooth_ = sum;

    if (running) detect(levels.short_term);
    if (hold_countdown_ > 0) {
      --hold_countdown_;
      detected_ = running;
    }
  }
  for (Channel& channel : channels_) channel.envelope.settle();

  if (running) {
    const Levels before = highest_.value_or(levels);
    highest_ = {std::max(before.long_term, levels.long_term), std::max(before.short_term, levels.short_term)};
  } else if ((warmup_ -= static_cast<int>(frames)) <= 0) {
    state_ = State::running;
  }
}

}  // namespace analytics::spa::aad
