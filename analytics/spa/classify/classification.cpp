#include "analytics/spa/classify/classification.h"

#include <spa/utils/string.h>

#include "analytics/common/decimal.h"
#include "analytics/common/failure.h"
#include "analytics/common/status_word.h"
#include "analytics/spa/stream.h"

namespace analytics::spa::classify {

namespace {

enum : std::uint32_t {
  CLS_FORMAT_SET = 0x2,
  CLS_FORMAT_CHANGED = 0x4,
  CLS_THREAD_RUNNING = 0x40,
  CLS_WINDOW_CHECKED = 0x40000000,
};

// The scene data are a Struct of 1024 bytes at most, of which keys, headers and padding can take 112.
constexpr std::size_t longest_scene_lists = 1024 - 112, longest_confidence_list = 511;

std::int32_t clamped(const char* key, std::int32_t value, std::int32_t least, std::int32_t most) {
  if (value < least) syslog(LOG_WARNING, "Setting %s to minimum: %d", key, least);
  if (value > most) syslog(LOG_WARNING, "Setting %s to maximum: %d", key, most);
  return std::clamp(value, least, most);
}

}  // namespace

std::unique_ptr<Classification> Classification::create(const Host& host) {
  std::unique_ptr<Classification> self(new Classification(host.interface));
  self->preview_ = host.info && spa_streq(spa_dict_lookup(host.info, "preview"), "true");
  if (init_detector_settings(&self->state_, host.info) == 0) return self;
  refuse("Failure setting up for detector!");
  return nullptr;
}

int Classification::init(const spa_soundsense_audio_info* info, const spa_dict*) {
  if (has_bits(status_, CLS_FORMAT_SET) && audio_info_is_equal(*info, format_)) return 0;
  format_ = *info;
  atomic_bitset_spin(status_, CLS_FORMAT_SET | CLS_FORMAT_CHANGED, 0);
  return 0;
}

int Classification::activate() {
  deactivate();
  const char* failure = init_detector(&state_) != 0 ? "Error starting detector."
                        : audio_buffer_setup() != 0 ? "Error in audio buffer setup."
                        : start_dl_thread() != 0    ? "Error starting DL-thread."
                                                    : nullptr;
  if (!failure) return 0;
  cls_teardown_earnet_state();
  return refuse("%s", failure);
}

void Classification::deactivate() { cls_teardown_earnet_state(); }

int Classification::audio_buffer_setup() {
  if (!state_.settings) return refuse("Detector settings is null");
  stop_dl_thread();
  windows_ = Windows::create(state_.settings->input_size);
  return windows_ ? 0 : -1;
}

int Classification::start_dl_thread() {
  if (has_bits(status_, CLS_THREAD_RUNNING)) return 0;
  if (!windows_ || !(thread_ = DetectionThread::start(state_, *windows_))) return -1;
  atomic_bitset_spin(status_, CLS_THREAD_RUNNING, 0);
  return 0;
}

void Classification::stop_dl_thread() {
  thread_.reset();
  atomic_bitset_spin(status_, 0, CLS_THREAD_RUNNING);
}

void Classification::cls_teardown_earnet_state() {
  stop_dl_thread();
  free_detector(&state_);
  windows_.reset();
  for (SoundClass& sound : state_.classes) sound.result = sound.thread_result = cls_result{};
}

int Classification::enum_props(std::int32_t index, spa_pod** prop, spa_pod_builder* builder) const {
  const int count = class_count() + 2 * state_.coughing_fit + preview_;
  if (index < 0 || index >= count) return refuse("enum props error");
  if (!builder) return count;
  if (index < class_count()) {
    const SoundClass& sound = state_.classes[index];
    *prop = build_property(*builder, {sound.prop_key, "Enable " + sound.name + " class", sound.enabled.load()});
    return count;
  }
  const Property others[] = {{"CoughingFitDuration", "Coughing Fit Duration", state_.coughing_fit_duration.load()},
                             {"NumberOfCoughs", "Number Of Coughs", state_.number_of_coughs.load()},
                             {"EnableSceneData", "Enable Scene Data", scene_data_}};
  *prop = build_property(*builder, others[state_.coughing_fit ? index - class_count() : 2]);
  return count;
}

int Classification::enum_events(std::int32_t index, spa_pod** event, spa_pod_builder* builder) const {
  const int count = class_count() + preview_;
  if (index < 0 || index > count) return refuse("enum events error");
  if (!builder || index == count) return count;
  if (index == class_count()) {
    *event = build_scene_data(*builder);
    return count;
  }
  const SoundClass& sound = state_.classes[index];
  *event = build_event(*builder, sound.name, sound.name,
                       {{"Detected", sound.enabled && sound.result.load().detected}, {"Report", true}});
  return count;
}

spa_pod* Classification::build_scene_data(spa_pod_builder& builder) const {
  std::string names, scores;
  for (const SoundClass& sound : state_.classes) {
    if (!sound.enabled) continue;
    const std::string blank = scores.empty() ? "" : " ";
    const std::string name = blank + sound.name, score = blank + decimal(sound.result.load().confidence, 2);
    const std::size_t scores_length = scores.size() + score.size();
    if (scores_length > longest_confidence_list || names.size() + name.size() + scores_length > longest_scene_lists)
      break;
    names += name;
    scores += score;
  }
  return build_event(builder, "SceneData", "Scene Data",
                     {{"Report", scene_data_}, {"Class", names}, {"Confidence", scores}});
}

int Classification::get_params(spa_pod_builder* builder) const {
  if (!builder) return 0;
  for (const SoundClass& sound : state_.classes) append_pair(*builder, {sound.prop_key, sound.enabled.load()});
  if (preview_) append_pair(*builder, {"EnableSceneData", scene_data_});
  append_pair(*builder, {"IndicateInternalSpeakerActive", state_.internal_speaker.load()});
  if (state_.coughing_fit) {
    append_pair(*builder, {"CoughingFitDuration", state_.coughing_fit_duration.load()});
    append_pair(*builder, {"NumberOfCoughs", state_.number_of_coughs.load()});
  }
  return class_count() + preview_ + 1 + 2 * state_.coughing_fit;
}

int Classification::set_params(const spa_pod* params) {
  auto walk = ParamWalk::of(params);
  if (!walk) return refuse("Set params error");
  while (const auto pair = walk->next<bool, std::int32_t>()) {
    const auto* number = std::get_if<std::int32_t>(&pair->value);
    if (!number)
      set_switch(pair->key, std::get<bool>(pair->value));
    else if (pair->key == "CoughingFitDuration")
      state_.coughing_fit_duration = clamped("CoughingFitDuration", *number, 5, 30);
    else if (pair->key == "NumberOfCoughs")
      state_.number_of_coughs = clamped("NumberOfCoughs", *number, 1, CoughHistory::longest_fit);
  }
  return 0;
}

void Classification::set_switch(std::string_view key, bool on) {
  if (key == "EnableSceneData") {
    scene_data_ = on;
    tell_event_updated(interface_, class_count());
  } else if (key == "IndicateInternalSpeakerActive") {
    state_.internal_speaker = on && name_in(format_.input_name) == "internal";
    if (state_.internal_speaker) state_.holdoff = cls_dl_state::windows_after_speaker;
  } else {
    for (SoundClass& sound : state_.classes)
      if (sound.prop_key == key) sound.enabled = on;
  }
}

void Classification::process(const spa_buffer* buffer) {
  if (!has_bits(status_, CLS_FORMAT_SET)) return syslog(LOG_ERR, "Audio format not initialized");
  if (!state_.detector || !thread_) return syslog(LOG_ERR, "Detector not initialized!!");
  if (has_bits(status_, CLS_FORMAT_CHANGED)) {
    compare_format_with_model();
    atomic_bitset_spin(status_, 0, CLS_FORMAT_CHANGED);
    return;
  }
  if (!buffer) return syslog(LOG_ERR, "spa_buffer is NULL");

  const std::size_t frames = append(*buffer), window = state_.settings->input_size;
  if (!has_bits(status_, CLS_WINDOW_CHECKED)) {
    if (frames == 0 || window % frames != 0)
      syslog(LOG_INFO, "source window length %d samples is not a multiple of pcm-length %d", static_cast<int>(window),
             static_cast<int>(frames));
    atomic_bitset_spin(status_, CLS_WINDOW_CHECKED, 0);
  }
  if (windows_->hand_over()) thread_->wake();
  for (SoundClass& sound : state_.classes) sound.result = sound.thread_result.load();
}

// The stream is used all the same.
void Classification::compare_format_with_model() const {
  const int model_rate = state_.settings->sample_rate, stream_rate = static_cast<int>(format_.raw.rate);
  if (model_rate != stream_rate)
    syslog(LOG_ERR, "model expects %d Hz but pcm stream is %d Hz", model_rate, stream_rate);
  if (format_.raw.channels != 1) syslog(LOG_ERR, "pcm stream is not mono");
}

// Gives the number of frames.
std::size_t Classification::append(const spa_buffer& buffer) {
  std::size_t total = 0;
  for (const spa_data& block : blocks_of(buffer)) {
    if (!block.data) {
      syslog(LOG_ERR, "spa_buffer.datas[%d] == NULL", static_cast<int>(&block - buffer.datas));
    } else if (block.chunk && block.chunk->offset != 0) {
      syslog(LOG_WARNING, "skipping partial buffer with offset %d", static_cast<int>(block.chunk->offset));
    } else if (format_.raw.channels > 0) {
      const std::size_t frames = bytes_of(block).size() / sizeof(float) / format_.raw.channels;
      windows_->append(static_cast<const float*>(block.data), frames);
      total += frames;
    }
  }
  return total;
}

}  // namespace analytics::spa::classify
