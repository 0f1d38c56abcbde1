#include "analytics/spa/aad/analysis.h"

#include <syslog.h>
#include <utility>

#include "analytics/common/assertion.h"
#include "analytics/spa/stream.h"

namespace analytics::spa::aad {

namespace {

constexpr std::size_t audio_block_frames = 512, audio_block_alignment = 32;

}  // namespace

std::string metric_token(std::string_view name) {
  constexpr std::string_view device_word = "AudioDevice", input_word = "Input";
  const std::size_t device = name.find(device_word), input = name.find(input_word, device);
  if (input == name.npos || input + input_word.size() >= name.size()) return "DXIY";
  std::string token{'D', name[device + device_word.size()], 'I', name[input + input_word.size()]};
  if (const std::size_t point = name.find('.', input); point != name.npos) token += name.substr(point + 1, 1);
  return token;
}

void Analysis::start(const spa_soundsense_audio_info& format) {
  channels_ = format.raw.channels;
  rate_ = format.raw.rate;
  waveform_.init(metric_token(name_in(format.source_name)));
  follower_.emplace(channels_, rate_);

  const std::size_t size = audio_block_frames * channels_ * sizeof(float);
  void* memory = nullptr;
  if (const int error = posix_memalign(&memory, audio_block_alignment, size)) {
    syslog(LOG_ERR, "posix_memalign failed with return code %d to alloc mem of size %zu, alignment %zu", error, size,
           audio_block_alignment);
    std::exit(1);
  }
  audio_block_.reset(static_cast<float*>(memory));
  block_fill_ = 0;
}

void Analysis::apply(const aad_settings& settings, bool first_apply) {
  if (first_apply) applied_ignore_sound_ = settings.ignore_sound;
  const std::uint64_t fingerprint = settings.follower_fingerprint();
  if (std::exchange(follower_fingerprint_, fingerprint) != fingerprint || first_apply) {
    report_interval_frames_ = static_cast<std::uint64_t>(static_cast<float>(rate_) * settings.report_interval);
    follower_->set_time_constants(settings.long_term, settings.short_term);
    follower_->update_threshold(settings.threshold);
    follower_->set_weighting(settings.weighting_index);
  }
  if (std::exchange(applied_trigger_index_, settings.trigger_index) != settings.trigger_index || first_apply)
    follower_->set_triggers(settings.triggers());
  follower_->set_hold(settings.hold_blocks ? settings.hold_blocks : 4);
  if (std::exchange(applied_ignore_sound_, settings.ignore_sound) != settings.ignore_sound) follower_->suppress(2.0);
}

void Analysis::analyse(const spa_buffer& buffer) {
  for (const spa_data& data : blocks_of(buffer)) read(data);
  report();
}

void Analysis::read(const spa_data& data) {
  const std::size_t stride = channels_ * sizeof(float);
  if (data.type != SPA_DATA_MemPtr) return log_failed("a_data->type == SPA_DATA_MemPtr", "process");
  if (!data.chunk || std::cmp_not_equal(data.chunk->stride, stride))
    return log_failed("chunk_stride == channel_count * sizeof(float)", "process");
  if (!data.data) return log_failed("dataptr", "process");
  const std::size_t size = bytes_of(data).size() / stride * stride;
  if (size == 0) return log_failed("chunk_size >= chunk_stride", "process");

  const std::span area(static_cast<const std::byte*>(data.data), data.maxsize);
  const auto from_offset = area.subspan(data.chunk->offset % data.maxsize);
  const std::size_t before_wrap = std::min(size, from_offset.size());
  append(from_offset.first(before_wrap));
  append(area.first(size - before_wrap));
}

void Analysis::append(std::span<const std::byte> bytes) {
  const std::size_t block_size = audio_block_frames * channels_ * sizeof(float);
  while (const std::size_t count = std::min(bytes.size(), block_size - block_fill_)) {
    std::memcpy(reinterpret_cast<std::byte*>(audio_block_.get()) + block_fill_, bytes.data(), count);
    bytes = bytes.subspan(count);
    block_fill_ = (block_fill_ + count) % block_size;
    if (block_fill_ == 0) analyse_block();
  }
}

void Analysis::analyse_block() {
  const std::span<const float> samples(audio_block_.get(), audio_block_frames * channels_);
  for (std::size_t frame = 0; frame < audio_block_frames; frame += block_frames)
    waveform_.block(&samples[frame * channels_], channels_);
  if (waveform_.flat_top(0.02f)) follower_->suppress(0.04);
  if (waveform_.flat_top(0.08f)) follower_->suppress(0.16);
  follower_->run(samples);
  frames_since_report_ += audio_block_frames;
}

void Analysis::report() {
  const auto& highest = follower_->highest();
  if (report_interval_frames_ > 1000 && frames_since_report_ > report_interval_frames_ && highest) {
    events_.level_db = std::ceil(200 * std::log10(highest->short_term)) * 0.1f;
    events_.effective_threshold_db = std::floor(200 * std::log10(highest->long_term / follower_->thr_lin())) * 0.1f;
    frames_since_report_ = 0;
    follower_->clear_stats();
    last_reported_.reset();
  }
  // Between reports only a change is stored, so that what `deactivate` has cleared stays clear.
  if (std::exchange(last_reported_, follower_->detected()) != follower_->detected())
    events_.detected = follower_->detected();
}

}  // namespace analytics::spa::aad
