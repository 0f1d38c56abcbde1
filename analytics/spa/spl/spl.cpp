// The sound pressure level plug-in: cuts a mono stream into blocks for the processor and publishes its figures about
// twice a second.
#include <string>

#include "analytics/spa/events.h"
#include "analytics/spa/factory.h"
#include "analytics/spa/pods.h"
#include "analytics/spa/spl/correction_config.h"
#include "analytics/spa/spl/spl_processor.h"
#include "analytics/spa/stream.h"
#include "base/owned.h"

using namespace analytics::spa;

extern "C" {
constexpr spa_soundsense_topic root_topic = makers_topic("SoundPressureLevel", "Sound Pressure Level");
extern constexpr Topics<6> spl_topics{
    root_topic, makers_topic("Metrics", "Metrics"),
    root_topic, makers_topic("AboveThresholdUpper", "Above Threshold Upper"),
    root_topic, makers_topic("BelowThresholdLower", "Below Threshold Lower"),
};
extern constexpr auto spl_topic_ptrs = addresses_of(spl_topics);
extern constexpr Events<3> spl_events{
    event("SPL", "SPL", Carries::measurements, &spl_topic_ptrs[0]),
    event("AboveThresholdUpper", "Above Upper Threshold", Carries::condition, &spl_topic_ptrs[2]),
    event("BelowThresholdLower", "Below Lower Threshold", Carries::condition, &spl_topic_ptrs[4]),
};
extern constexpr auto spl_event_ptrs = addresses_of(spl_events);
}

namespace analytics::spa::spl {

namespace {

constexpr std::uint32_t rate = 48000, block_size = 1024, ring_size = 6 * block_size, report_period = rate / 2;
constexpr float integration_time = 60;

void destroy_processor(SPLProcessor* processor) { spl_processor_destroy(&processor); }
void destroy_filter(SPLCorrFilter* filter) { spl_processor_destroy_corr_filter(&filter); }

// The control thread writes them; the audio thread takes them over before its next buffer.
struct spl_settings {
  std::atomic<const char*> frequency = "A", time = "slow";  // static texts
  std::atomic<float> upper = 85, lower = 0;
  std::atomic<bool> changed = false;
};

// The audio thread writes them. A reader may see figures of two publications.
struct spl_metrics {
  std::atomic<float> spl, leq, sel, l10, l50, l90;
  std::atomic<bool> above_upper, below_lower;
};

bool choose(std::string_view wanted, std::initializer_list<const char*> choices, std::atomic<const char*>& setting) {
  const auto chosen = std::ranges::find(choices, wanted);
  if (chosen != choices.end()) setting = *chosen;
  return chosen != choices.end();
}

bool set_threshold(float wanted, std::atomic<float>& setting) {
  const bool in_range = wanted >= 0 && wanted <= 160;
  if (in_range) setting = wanted;
  return in_range;
}

class SoundPressureLevel {
 public:
  static constexpr Description description{SPA_TYPE_INTERFACE_SoundSense_BASE "SPL", "Sound Pressure Level meter",
                                           "SoundPressureLevel", "sound-pressure-level-schema.json", spl_event_ptrs};

  explicit SoundPressureLevel(const Host&) {}

  int init(const spa_soundsense_audio_info* info, const spa_dict* config) {
    destroy();
    if (info->raw.rate != rate) {
      syslog(LOG_ERR, "Unsupported sample rate: %d, must be %d", info->raw.rate, rate);
      return -EINVAL;
    }
    if (!config) {
      syslog(LOG_WARNING, "SPL meter correction filters not available");
      return -EINVAL;
    }
    std::string key(name_in(info->config_prefix));
    key.append(key.empty() ? "" : ".").append(name_in(info->input_name));
    std::optional<Correction> correction;
    bool damaged = false;
    for_each_item(config, key,
                  [&](std::string_view json) { damaged = damaged || !(correction = read_correction(json)); });
    if (damaged) return -EINVAL;
    if (!correction) {
      syslog(LOG_INFO, "SPL for %s is not currently supported", key.c_str());
      return -1;
    }

    syslog(LOG_INFO, "Initializing SPL plugin for %s", key.c_str());
    has_format_ = true;
    pending_ = samples_since_report_ = 0;
    const auto& [am, bm, fir] = *correction;
    const base::Owned<SPLCorrFilter, destroy_filter> filter(
        spl_processor_create_corr_filter(&am[0], &am[5], &bm[0], &bm[5], fir.data(), fir.size()));
    processor_.reset(spl_processor_create(settings_.frequency, settings_.time, block_size, filter.get(),
                                          integration_time, settings_.upper, settings_.lower));
    if (processor_) return 0;
    syslog(LOG_WARNING, "Failed to create SPL processor");
    return -ENOTRECOVERABLE;
  }

  void destroy() { processor_.reset(); }

  int enum_props(std::int32_t index, spa_pod** prop, spa_pod_builder* builder) const {
    return enum_properties(properties(), index, prop, builder);
  }

  int enum_events(std::int32_t index, spa_pod** event, spa_pod_builder* builder) const {
    if (builder && index == 0)
      *event = build_event(*builder, "SPL", "Report SPL",
                           {{"SPL", metrics_.spl.load()},
                            {"LEQ", metrics_.leq.load()},
                            {"SEL", metrics_.sel.load()},
                            {"L10", metrics_.l10.load()},
                            {"L50", metrics_.l50.load()},
                            {"L90", metrics_.l90.load()},
                            {"Report", true}});
    if (builder && index == 1)
      *event = build_event(*builder, "AboveThresholdUpper", "SPL above threshold",
                           {{"Detected", metrics_.above_upper.load()}, {"Report", true}});
    if (builder && index == 2)
      *event = build_event(*builder, "BelowThresholdLower", "SPL below threshold",
                           {{"Detected", metrics_.below_lower.load()}, {"Report", true}});
    return spl_events.size();
  }

  int get_params(spa_pod_builder* builder) const { return append_properties(properties(), builder); }

  int set_params(const spa_pod* params) {
    auto walk = ParamWalk::of(params);
    if (!walk) return -1;
    while (const auto pair = walk->next<std::string_view, float>()) {
      if (!apply(*pair)) return -1;
      settings_.changed = true;
    }
    return 0;
  }

  void process(const spa_buffer* buffer) {
    if (!has_format_) return syslog(LOG_ERR, "Audio format not initialized");
    if (!buffer) return syslog(LOG_ERR, "spa_buffer is NULL");
    if (!processor_ || blocks_of(*buffer).empty()) return;
    if (settings_.changed.exchange(false)) take_settings();

    std::span<const std::byte> bytes = bytes_of(buffer->datas[0]);
    if (pending_ + bytes.size() / sizeof(float) > ring_size) {
      pending_ = 0;
      return syslog(LOG_ERR, "SPL: Overrun detected in ring buffer on write");
    }
    while (const std::size_t count = std::min(bytes.size() / sizeof(float), block_size - pending_)) {
      std::memcpy(&block_[pending_], bytes.data(), count * sizeof(float));
      bytes = bytes.subspan(count * sizeof(float));
      pending_ = (pending_ + count) % block_size;
      if (pending_ == 0) measure_block();
    }
  }

 private:
  std::array<Property, 4> properties() const {
    return {{{"Frequency", "Frequency weighting", settings_.frequency.load()},
             {"Time", "Time weighting", settings_.time.load()},
             {"ThresholdUpper", "SPL Upper Threshold", settings_.upper.load()},
             {"ThresholdLower", "SPL Lower Threshold", settings_.lower.load()}}};
  }

  // False for a value that its key doesn't allow.
  bool apply(const Pair& pair) {
    if (const auto* text = std::get_if<std::string_view>(&pair.value)) {
      if (pair.key == "Frequency") return choose(*text, {"A", "C", "Z"}, settings_.frequency);
      if (pair.key == "Time") return choose(*text, {"fast", "slow", "peak"}, settings_.time);
    } else {
      if (pair.key == "ThresholdUpper") return set_threshold(std::get<float>(pair.value), settings_.upper);
      if (pair.key == "ThresholdLower") return set_threshold(std::get<float>(pair.value), settings_.lower);
    }
    return true;
  }

  void take_settings() {
    if (const char* name = settings_.frequency; !spl_processor_set_freq_weighting(processor_.get(), name))
      syslog(LOG_WARNING, "Failed to set frequency weighting to %s on SPL backend.", name);
    if (const char* name = settings_.time; !spl_processor_set_time_weighting(processor_.get(), name))
      syslog(LOG_WARNING, "Failed to set time weighting to %s on SPL backend.", name);
    if (const float level = settings_.upper; !spl_processor_set_threshold_upper(processor_.get(), level))
      syslog(LOG_WARNING, "Failed to set upper threshold to %f on SPL backend.", level);
    if (const float level = settings_.lower; !spl_processor_set_threshold_lower(processor_.get(), level))
      syslog(LOG_WARNING, "Failed to set lower threshold to %f on SPL backend.", level);
  }

  void measure_block() {
    SPLProcessor* processor = processor_.get();
    spl_processor_calculate_metrics(processor, block_.data(), block_.size());
    if (samples_since_report_ <= report_period) {
      samples_since_report_ += block_size;
      return;
    }
    samples_since_report_ = 0;
    metrics_.spl = spl_processor_get_spl(processor);
    metrics_.leq = spl_processor_get_leq(processor);
    metrics_.sel = spl_processor_get_sel(processor);
    metrics_.l10 = spl_processor_get_l10(processor);
    metrics_.l50 = spl_processor_get_l50(processor);
    metrics_.l90 = spl_processor_get_l90(processor);
    metrics_.above_upper = spl_processor_is_above_threshold_upper(processor);
    metrics_.below_lower = spl_processor_is_below_threshold_lower(processor);
  }

  spl_settings settings_;
  spl_metrics metrics_;

  bool has_format_ = false;
  base::Owned<SPLProcessor, destroy_processor> processor_;
  // Whole blocks are measured at once, so no more than a part of one ever waits.
  std::array<float, block_size> block_;
  std::size_t pending_ = 0, samples_since_report_ = 0;
};

}  // namespace

}  // namespace analytics::spa::spl

extern "C" {
extern constexpr auto info_items = factory_items(spl::SoundPressureLevel::description.text);
extern constexpr spa_dict info{0, info_items.size(), info_items.data()};
extern constexpr spa_handle_factory spa_factory = Factory<spl::SoundPressureLevel>::record("soundsense.spl", info);

int spa_handle_factory_enum(const spa_handle_factory** factory, uint32_t* index) {
  return Factory<spl::SoundPressureLevel>::enumerate(spa_factory, factory, index);
}
}
