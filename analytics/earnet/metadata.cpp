// The metadata file, and the settings that come from it.
#include <algorithm>
#include <audio_model_metadata.pb-c.h>
#include <string>
#include <sys/stat.h>
#include <vector>

#include "analytics/common/failure.h"
#include "analytics/earnet/earnet.h"
#include "base/files.h"
#include "base/owned.h"

namespace {

using analytics::fail;
using Metadata = AudioModelMetadata__Metadata;
using InputSettings = AudioModelMetadata__InputSettings;

constexpr float no_threshold = -10;

// What the public record points at.
struct Settings : earnet_detector_settings {
  std::vector<std::string> names;
  std::vector<earnet_class_setting> entries;
};

void apply_overrides(InputSettings& input) {
  static constexpr struct {
    const char *variable, *what;
    int32_t InputSettings::*member;
  } numbers[] = {{"EARNET_OVERRIDE_SAMPLERATE", "samplerate", &InputSettings::sample_rate},
                 {"EARNET_OVERRIDE_INPUT_SIZE", "input size", &InputSettings::number_of_samples},
                 {"EARNET_OVERRIDE_CHANNELS", "number of channels", &InputSettings::number_of_channels}};
  for (const auto& [variable, what, member] : numbers) {
    const char* text = std::getenv(variable);
    if (!text) continue;
    input.*member = static_cast<int32_t>(std::clamp<long>(std::strtol(text, nullptr, 10), INT32_MIN, INT32_MAX));
    syslog(LOG_INFO, "Overriding %s with value: %d", what, input.*member);
  }

  const char* name = std::getenv("EARNET_OVERRIDE_DATAFORMAT");
  if (!name) return;
  const auto* format =
      protobuf_c_enum_descriptor_get_value_by_name(&audio_model_metadata__data_format__descriptor, name);
  if (!format) return syslog(LOG_INFO, "Incorrect dataformat, using value from protobuf.");
  input.format = static_cast<AudioModelMetadata__DataFormat>(format->value);
  syslog(LOG_INFO, "Overriding input format with: %s", name);
}

float threshold_of(const AudioModelMetadata__ObjectClass& object_class) {
  if (object_class.n_calibration == 0 || object_class.calibration[0]->n_score_thresholds == 0) return no_threshold;
  return object_class.calibration[0]->score_thresholds[0]->threshold;
}

}  // namespace

Metadata* earnet_metadata_read(const char* path) {
  struct stat found;
  if (!path || stat(path, &found) != 0) {
    fail("Metadata file not found.");
    return nullptr;
  }
  if (found.st_size == 0) return nullptr;
  const auto bytes = base::read_file(path);
  if (!bytes) {
    if (bytes.error() == std::errc::permission_denied)
      fail("Failed to open protobuf, path: %s", path);
    else
      fail("Failed reading file");
    return nullptr;
  }
  Metadata* metadata =
      audio_model_metadata__metadata__unpack(nullptr, bytes->size(), reinterpret_cast<const uint8_t*>(bytes->data()));
  if (!metadata) fail("metadata__unpack failed");
  if (metadata && metadata->settings) apply_overrides(*metadata->settings);
  return metadata;
}

void earnet_metadata_delete(Metadata* metadata) { audio_model_metadata__metadata__free_unpacked(metadata, nullptr); }

int earnet_metadata_get_output_count(const Metadata* metadata) {
  if (!metadata || !metadata->classification_model) return -1;
  const auto* scores = metadata->classification_model->class_predictions;
  return scores && scores->n_shapes ? *std::max_element(scores->shapes, scores->shapes + scores->n_shapes) : -1;
}

earnet_detector_settings* earnet_metadata_create_settings(const Metadata* metadata) try {
  if (!metadata || !metadata->settings || !metadata->classification_model) {
    fail("Metadata lacks settings or classification_model");
    return nullptr;
  }
  const auto& model = *metadata->classification_model;
  auto settings = std::make_unique<Settings>();
  settings->input_size = metadata->settings->number_of_samples;
  settings->channels = metadata->settings->number_of_channels;
  settings->sample_rate = metadata->settings->sample_rate;
  settings->class_count = static_cast<int>(model.n_object_classes);
  settings->names.reserve(model.n_object_classes);  // so that none moves
  for (int i = 0; i < settings->class_count; ++i) {
    const auto& object_class = *model.object_classes[i];
    settings->entries.push_back(
        {i, settings->names.emplace_back(object_class.class_name).c_str(), threshold_of(object_class)});
  }
  settings->classes = settings->entries.data();
  return settings.release();
} catch (const std::bad_alloc&) {
  fail("Error allocating settings");
  return nullptr;
}

earnet_detector_settings* earnet_detector_create_settings(const char* metadata_path) {
  base::Owned<Metadata, earnet_metadata_delete> metadata(earnet_metadata_read(metadata_path));
  earnet_detector_settings* settings = metadata ? earnet_metadata_create_settings(metadata.get()) : nullptr;
  if (settings) settings->metadata = metadata.release();
  return settings;
}

void earnet_detector_delete_settings(earnet_detector_settings* settings) {
  const std::unique_ptr<Settings> owned(static_cast<Settings*>(settings));
  if (owned) earnet_metadata_delete(owned->metadata);
}
