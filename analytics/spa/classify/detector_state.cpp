#include "analytics/spa/classify/detector_state.h"

#include <algorithm>
#include <span>
#include <syslog.h>
#include <vector>

#include "analytics/common/failure.h"
#include "analytics/common/relaxed_json.h"

namespace analytics::spa::classify {

namespace {

constexpr char metadata_path[] = "/usr/share/earmodel/models/audio_model_metadata.pb";
constexpr char spectrogram_path[] = "/usr/share/earmodel/models/spectrogram_model.bin";
constexpr char inference_path[] = "/usr/share/earmodel/models/inference_model.bin";

constexpr float default_threshold = 0.4f;
constexpr std::size_t longest_counted_token = 59, longest_name_token = 53;

std::vector<JsonToken> elements_of(std::string_view json) {
  std::vector<JsonToken> tokens;
  JsonCursor document(json);
  if (const auto first = document.next(); !first || !first->is_array()) return tokens;
  for (JsonCursor elements = document.enter(); const auto token = elements.next();) {
    if (token->raw.size() > longest_counted_token) break;
    tokens.push_back(*token);
  }
  return tokens;
}

int add_class(cls_dl_state& state, const std::string& name) {
  const std::span known(state.settings->classes, state.settings->class_count);
  const auto found = std::ranges::find_if(known, [&](const earnet_class_setting& model_class) {
    return model_class.name == name || (name == "CoughingFit" && std::string_view(model_class.name) == "Cough");
  });
  if (found == known.end()) return refuse("Class %s does not exist in model.", name.c_str());
  if (found->name != name) state.coughing_fit = true;

  float threshold = found->threshold;
  if (threshold < 0) {
    threshold = default_threshold;
    syslog(LOG_WARNING, "No threshold in config, for class %s, using default: %.2f", name.c_str(), threshold);
  }
  state.classes.emplace_back(name, "Enable" + name, "cls." + name.substr(0, 10), found->position, threshold);
  return 0;
}

int read_classes(cls_dl_state& state, const spa_dict* config) try {
  const earnet_detector_settings& model = *state.settings;
  if (model.sample_rate < 1) return refuse("invalid samplerate %d from earnet", model.sample_rate);
  if (model.channels != 1) return refuse("invalid channel count %d from earnet", model.channels);
  if (model.input_size < 16 || model.input_size > 192000)
    return refuse("invalid buffer size %zu (samples) from earnet", static_cast<std::size_t>(model.input_size));

  const char* json = config ? spa_dict_lookup(config, "classes") : nullptr;
  if (!json) return refuse("Incorrect or missing plugin config!");
  const std::vector<JsonToken> names = elements_of(json);
  const int count = static_cast<int>(names.size());
  if (count == 0 || count > model.class_count)
    return refuse("Plugin config error: chosen number of classes is %d, incompatible with model", count);
  for (int i = 0; i < count; ++i) {
    if (names[i].raw.size() > longest_name_token)
      return refuse("Plugin config error: n_used_classes: %d, class names: %d", count, i);
    if (add_class(state, names[i].text()) != 0) return -1;
  }
  return 0;
} catch (const std::bad_alloc&) {
  return -1;
}

}  // namespace

int init_detector_settings(cls_dl_state* state, const spa_dict* config) {
  if (!state) return refuse("thread state is null");
  if (state->settings) free_detector_settings(state);
  state->settings.reset(earnet_detector_create_settings(metadata_path));
  if (!state->settings) return refuse("Failure loading detector settings!");
  if (read_classes(*state, config) == 0) return 0;
  free_detector_settings(state);
  return -1;
}

void free_detector_settings(cls_dl_state* state) {
  if (!state || !state->settings) return syslog(LOG_WARNING, "Null arg to free_detector_settings");
  free_detector(state);  // it borrows them
  state->classes.clear();
  state->coughing_fit = false;
  state->settings.reset();
}

int init_detector(cls_dl_state* state) {
  if (!state || !state->settings) return refuse("Cannot initialize detector, settings not loaded");
  earnet_detector_create_info info{spectrogram_path, inference_path, nullptr, state->settings.get()};
  get_chip_name(&info.chip_name);
  if (!info.chip_name) return refuse("Can't get platform name");
  state->detector.reset(earnet_detector_create(&info));
  return state->detector ? 0 : refuse("Failed creating detector!");
}

void free_detector(cls_dl_state* state) {
  if (state) state->detector.reset();
}

}  // namespace analytics::spa::classify
