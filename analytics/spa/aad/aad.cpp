// The adaptive audio detection plug-in: "Detected" while a sound stands out from the recent background.
#include "analytics/common/relaxed_json.h"
#include "analytics/common/status_word.h"
#include "analytics/spa/aad/analysis.h"
#include "analytics/spa/aad/reentry.h"
#include "analytics/spa/events.h"
#include "analytics/spa/pods.h"
#include "analytics/spa/stream.h"

namespace analytics::spa::aad {

namespace {

constexpr spa_soundsense_topic root_topic = makers_topic("AdaptiveAudioDetection", "Adaptive Audio Detection");
constexpr Topics<4> topics{root_topic, makers_topic("LevelData", "Level Data"), root_topic,
                           makers_topic("Detected", "Detected")};
constexpr auto topic_ptrs = addresses_of(topics);
constexpr Events<2> events{event("LevelData", "Level Data", Carries::measurements, &topic_ptrs[0]),
                           event("Detected", "Audio Detected", Carries::condition, &topic_ptrs[2])};
constexpr auto event_ptrs = addresses_of(events);

enum : std::uint32_t {
  AAD_IMPL_KNOWN_AUDIO_INFO = 4,
  AAD_IMPL_AUDIO_INFO_CHANGED = 8,
  AAD_IMPL_FOLLOWER_CREATED = 32,
  AAD_IMPL_SETTINGS_APPLIED = 64,
};

struct FloatSetting {
  std::string_view key;
  float aad_settings::*member;
  float most;
  const char* check;
};
constexpr FloatSetting float_settings[] = {
    {"ShortTerm", &aad_settings::short_term, 60, "float_val <= 60.f"},
    {"LongTerm", &aad_settings::long_term, 240 * 60, "float_val <= 240.f * 60.f"},
    {"Threshold", &aad_settings::threshold, 48, "float_val <= 48.f"},
};

bool allowed(bool holds, const char* check, std::source_location where = std::source_location::current()) {
  if (!holds) log_failed(check, "set_params", where);
  return holds;
}

// Logs every reason against it.
bool is_supported(const spa_audio_info_raw& raw) {
  bool supported = true;
  const auto refuse = [&](const char* format, std::uint32_t value) {
    syslog(LOG_ERR, format, value);
    supported = false;
  };
  if (raw.channels < 1 || raw.channels > 64) refuse("unsupported audio_info.channels == %u", raw.channels);
  if (raw.rate != 48000) refuse("unsupported audio_info.rate == %u", raw.rate);
  if (!SPA_AUDIO_FORMAT_IS_INTERLEAVED(raw.format)) refuse("unsupported non-interleaved audio format", 0);
  if (raw.format != SPA_AUDIO_FORMAT_F32) refuse("unsupported audio_info.format != F32-native-endian", 0);
  return supported;
}

class AdaptiveAudioDetection {
 public:
  static constexpr Description description{SPA_TYPE_INTERFACE_SoundSense_BASE "AAD", "Adaptive Audio Detection",
                                           "AdaptiveAudioDetection", "adaptive-audio-detection-schema.json",
                                           event_ptrs};

  explicit AdaptiveAudioDetection(const Host&) { published_.publish(settings_); }

  int init(const spa_soundsense_audio_info* info, const spa_dict* config) {
    const std::string input(name_in(info->input_name));
    for_each_item(config, input, [&](std::string_view json) {
      if (!read_offset(json)) syslog(LOG_WARNING, "%s not found for %s in plugin.config", "offset.spl", input.c_str());
    });
    if (!is_supported(info->raw)) return -1;
    if (has_bits(status_, AAD_IMPL_KNOWN_AUDIO_INFO) && audio_info_is_equal(*info, audio_info_)) return 0;
    audio_info_ = *info;
    atomic_bitset_spin(status_, AAD_IMPL_KNOWN_AUDIO_INFO | AAD_IMPL_AUDIO_INFO_CHANGED, 0);
    return 0;
  }

  void deactivate() { events_.detected = false; }

  int enum_props(std::int32_t index, spa_pod** prop, spa_pod_builder* builder) const {
    return enum_properties(properties(), index, prop, builder);
  }

  int enum_events(std::int32_t index, spa_pod** event, spa_pod_builder* builder) const {
    if (builder && index == 0)
      *event = build_event(*builder, "LevelData", "Level Data",
                           {{"Level", events_.level_db.load()},
                            {"EffectiveThreshold", events_.effective_threshold_db.load()},
                            {"OffsetSPL", offset_spl_},
                            {"Report", true}});
    if (builder && index == 1)
      *event = build_event(*builder, "Detected", "Detected", {{"Detected", events_.detected.load()}, {"Report", true}});
    return events.size();
  }

  int get_params(spa_pod_builder* builder) const {
    const int count = append_properties(properties(), builder);
    if (builder) append_pair(*builder, {"IgnoreSound", settings_.ignore_sound});
    return count + 1;
  }

  int set_params(const spa_pod* params) {
    auto walk = ParamWalk::of(params);
    if (!walk) return -1;
    bool changed = false;
    std::optional<std::string_view> preset;  // last, wherever it stands
    while (const auto pair = walk->next<float, std::int32_t, std::int64_t, bool, std::string_view>()) {
      const auto* text = std::get_if<std::string_view>(&pair->value);
      if (!text)
        changed |= apply(*pair);
      else if (pair->key == "Responsiveness" &&
               allowed(*text != "preset.assert", "!spa_streq(string_val, \"preset.assert\")"))
        preset = *text;
    }
    if (preset) settings_.apply_preset(*preset);
    if (preset || changed) published_.publish(settings_);
    return 0;
  }

  void process(const spa_buffer* buffer) {
    const bool speaker_active = speaker_active_;
    if (!has_bits(status_, AAD_IMPL_KNOWN_AUDIO_INFO)) {
      syslog(LOG_WARNING, "Audio format not initialized");
    } else if (!buffer) {
      syslog(LOG_WARNING, "spa_buffer is NULL");
    } else if (has_bits(status_, AAD_IMPL_AUDIO_INFO_CHANGED)) {
      analysis_.start(audio_info_);
      atomic_bitset_spin(status_, AAD_IMPL_FOLLOWER_CREATED, AAD_IMPL_AUDIO_INFO_CHANGED | AAD_IMPL_SETTINGS_APPLIED);
    } else if (pick_up_settings()) {
      if (speaker_active)
        analysis_.ignore_speaker();
      else if (speaker_was_active_)
        analysis_.restart();
      analysis_.analyse(*buffer);
    }
    speaker_was_active_ = speaker_active;
  }

 private:
  std::array<Property, 2> properties() const {
    return {{{"Threshold", "Threshold level (dB difference)", settings_.threshold},
             {"Responsiveness", "Responsiveness setting", settings_.preset_id}}};
  }

  // Whether the key is there, with whatever value.
  bool read_offset(std::string_view json) {
    JsonCursor document(json);
    if (const auto first = document.next(); !first || !first->is_object()) return false;
    for (JsonCursor members = document.enter(); const auto key = members.next();) {
      const auto value = members.next();
      if (!value || key->text() != "offset.spl") continue;
      offset_spl_ = value->number().value_or(offset_spl_);
      return true;
    }
    return false;
  }

  // Whether the pair was taken.
  bool apply(const Pair& pair) {
    const auto setting = std::ranges::find(float_settings, pair.key, &FloatSetting::key);
    if (const auto* value = std::get_if<float>(&pair.value); value && setting != std::end(float_settings)) {
      if (!allowed(*value >= 0, "float_val >= 0.f") || !allowed(*value <= setting->most, setting->check)) return false;
      settings_.*setting->member = *value;
    } else if (const auto* index = std::get_if<std::int32_t>(&pair.value); index && pair.key == "WeightingIndex") {
      if (!allowed(*index >= 0, "int_val >= 0") || !allowed(*index <= 50, "int_val <= 50")) return false;
      settings_.weighting_index = *index;
    } else if (const auto* token = std::get_if<std::int64_t>(&pair.value); token && pair.key == "IgnoreSound") {
      settings_.ignore_sound = *token;
    } else if (const auto* active = std::get_if<bool>(&pair.value); active && pair.key == "SpeakerActive") {
      speaker_active_ = *active;
    } else {
      return false;
    }
    return true;
  }

  // Whether the follower has settings.
  bool pick_up_settings() {
    const bool first_apply = !has_bits(status_, AAD_IMPL_SETTINGS_APPLIED);
    const auto settings = published_.pick_up(first_apply);
    if (!settings) return !first_apply;
    analysis_.apply(*settings, first_apply);
    atomic_bitset_spin(status_, AAD_IMPL_SETTINGS_APPLIED, 0);
    return true;
  }

  // The control thread's.
  aad_settings settings_ = aad_settings::defaults();
  float offset_spl_ = 0;
  // Shared.
  std::uint32_t status_ = 0;
  spa_soundsense_audio_info audio_info_{};  // written behind the gate
  PublishedSettings published_;
  std::atomic<bool> speaker_active_ = false;
  EventData events_;
  // The audio thread's.
  bool speaker_was_active_ = false;
  Analysis analysis_{events_};
};

using AadFactory = Factory<AdaptiveAudioDetection, ReentryWatch>;
constexpr auto info_items = factory_items(AdaptiveAudioDetection::description.text);
constexpr spa_dict info{0, info_items.size(), info_items.data()};
constexpr spa_handle_factory spa_factory = AadFactory::record("soundsense.aad", info);

}  // namespace

}  // namespace analytics::spa::aad

int spa_handle_factory_enum(const spa_handle_factory** factory, uint32_t* index) {
  return analytics::spa::aad::AadFactory::enumerate(analytics::spa::aad::spa_factory, factory, index);
}
