// The level alarm: "triggered" tells whether the last buffer reached the alarm level on any channel.
#include <cfloat>
#include <spa/debug/types.h>
#include <spa/param/audio/type-info.h>
#include <spa/support/log.h>

#include "analytics/common/floats.h"
#include "analytics/spa/events.h"
#include "analytics/spa/factory.h"
#include "analytics/spa/pods.h"
#include "analytics/spa/stream.h"

using namespace analytics::spa;

extern "C" {
extern constexpr Topics<2> topics{{{"AudioSource", "", "tns1"}, makers_topic("TriggerLevel", "Audio detection")}};
extern constexpr auto topic_ptrs = addresses_of(topics);
extern constexpr Events<1> hear_events{event("Alarm", "Above alarm level", Carries::condition, &topic_ptrs[0])};
extern constexpr auto event_ptrs = addresses_of(hear_events);
}

namespace analytics::spa::level {

namespace {

// What a peak is measured of.
struct Extent {
  float low = INFINITY, high = -INFINITY, sum = 0, count = 0;

  void add(const Extent& few) {
    // The mean tells of a NaN, which the others may have passed over.
    if (!is_sound(std::array{few.low, few.high, few.sum / few.count})) return;
    low = std::min(low, few.low);
    high = std::max(high, few.high);
    sum += few.sum;
    count += few.count;
  }
};

// The largest deviation of the samples from their mean, in dB relative to full scale; NaN if none is sound.
float peak_level(std::span<const std::byte> bytes) {
  Extent all;
  constexpr std::size_t size = neighbourhood * sizeof(float);
  for (; bytes.size() >= size; bytes = bytes.subspan(size)) {
    Float4 lows = load4(bytes.data()), highs = lows, sums = lows;
    for (std::size_t i = sizeof(Float4); i < size; i += sizeof(Float4)) {
      const Float4 four = load4(&bytes[i]);
      lows = min4(lows, four);
      highs = max4(highs, four);
      sums += four;
    }
    all.add({min_of(lows), max_of(highs), sum_of(sums), neighbourhood});
  }
  Extent rest;
  for (; bytes.size() >= sizeof(float); bytes = bytes.subspan(sizeof(float))) {
    float sample;
    std::memcpy(&sample, bytes.data(), sizeof sample);
    rest = {std::min(rest.low, sample), std::max(rest.high, sample), rest.sum + sample, rest.count + 1};
  }
  all.add(rest);
  const float mean = all.sum / all.count;
  return 20 * std::log10(std::fmax(std::abs(all.low - mean), all.high - mean) + FLT_EPSILON);
}

class Level {
 public:
  static constexpr Description description{SPA_TYPE_INTERFACE_SoundSense_BASE "LEVEL", "Level", "Level", nullptr,
                                           event_ptrs};

  explicit Level(const Host& host)
      : interface_(host.interface),
        log_(
            static_cast<spa_log*>(spa_support_find(host.support.data(), host.support.size(), SPA_TYPE_INTERFACE_Log))) {
    spa_log_topic_init(log_, &topic_);
  }

  int init(const spa_soundsense_audio_info* info, const spa_dict*) {
    const spa_audio_info_raw& raw = info->raw;
    const char* format = spa_debug_type_find_short_name(spa_type_audio_format, raw.format);
    if (!format) format = "UNKNOWN";
    if (log_) spa_logt_debug(log_, &topic_, "format: %s, rate: %u, channels: %u", format, raw.rate, raw.channels);
    if (raw.format == SPA_AUDIO_FORMAT_F32P || (raw.format == SPA_AUDIO_FORMAT_F32_LE && raw.channels == 1)) {
      channels_ = raw.channels;
      return 0;
    }
    if (log_)
      spa_logt_error(log_, &topic_, "Invalid audio.format (%s). Only non-interleaved float is supported.", format);
    channels_.reset();
    triggered_ = false;
    return -EINVAL;
  }

  int enum_props(std::int32_t index, spa_pod** prop, spa_pod_builder* builder) const {
    return enum_properties(properties(), index, prop, builder);
  }

  int enum_events(std::int32_t index, spa_pod** event, spa_pod_builder* builder) const {
    if (builder && index == 0)
      *event = build_event(*builder, "Alarm", "Detects audio",
                           {{"SourceChannel", channel_},
                            {"triggered", triggered_.load()},
                            {"Report", channel_ >= 1 && alarm_level_ != not_set}});
    return 1;
  }

  int get_params(spa_pod_builder* builder) const { return append_properties(properties(), builder); }

  int set_params(const spa_pod* params) {
    auto walk = ParamWalk::of(params);
    if (!walk) {
      if (log_) spa_logt_debug(log_, &topic_, "Failed to parse or nothing to parse");
      return -1;
    }
    while (const auto pair = walk->next<std::int32_t>()) {
      if (pair->key == "AlarmLevel") alarm_level_ = std::get<std::int32_t>(pair->value);
      if (pair->key == "Channel") channel_ = std::get<std::int32_t>(pair->value);
    }
    tell_event_updated(interface_, 0);
    return 0;
  }

  void process(const spa_buffer* buffer) {
    if (!channels_) {
      if (log_) spa_logt_warn(log_, &topic_, "Audio format not initialized.");
    } else if (buffer) {
      triggered_.store(reaches_alarm_level(blocks_of(*buffer)), std::memory_order_relaxed);
    }
  }

  void log_unknown_interface(const char* type) {
    if (log_) spa_logt_error(log_, &topic_, "Plugin '%s' not found", type);
  }

 private:
  static constexpr std::int32_t not_set = INT32_MIN;

  std::array<Property, 2> properties() const {
    return {{{"Channel", "Channel", channel_}, {"AlarmLevel", "Alarm level", alarm_level_.load()}}};
  }

  bool reaches_alarm_level(std::span<const spa_data> blocks) {
    for (std::uint32_t channel = 0; channel < *channels_; ++channel) {
      if (channel >= blocks.size() || !blocks[channel].data) {
        if (log_) spa_logt_warn(log_, &topic_, "No data in spa_buffer for channel %d.", static_cast<int>(channel));
        return false;
      }
      const auto bytes = bytes_of(blocks[channel]);
      if (bytes.size() >= sizeof(float) && peak_level(bytes) >= static_cast<float>(alarm_level_)) return true;
    }
    return false;
  }

  spa_soundsense& interface_;
  spa_log* const log_;  // may be null
  spa_log_topic topic_{SPA_VERSION_LOG_TOPIC, "hear.level"};
  std::optional<std::uint32_t> channels_;  // of the accepted format
  std::int32_t channel_ = 0;               // only handed back with the event: it selects nothing
  std::atomic<std::int32_t> alarm_level_ = not_set;
  std::atomic<bool> triggered_ = false;
};

}  // namespace

}  // namespace analytics::spa::level

extern "C" {
extern constexpr auto info_items = factory_items(level::Level::description.text);
extern constexpr spa_dict info{0, info_items.size(), info_items.data()};
extern constexpr spa_handle_factory spa_factory = Factory<level::Level>::record("soundsense.level", info);

int spa_handle_factory_enum(const spa_handle_factory** factory, uint32_t* index) {
  return Factory<level::Level>::enumerate(spa_factory, factory, index);
}
}
