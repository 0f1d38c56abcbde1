// The detector: an optional preprocessing stage, the inference stage, and the reading of its scores. All that a run
// reads or writes is checked against the tensors once, at creation.
#include <algorithm>
#include <audio_model_metadata.pb-c.h>
#include <cstring>
#include <fcntl.h>
#include <sys/mman.h>
#include <utility>
#include <vector>

#include "analytics/earnet/chips.h"
#include "analytics/earnet/stage.h"
#include "base/files.h"

using namespace analytics::earnet;
using analytics::fail;

namespace {

using Metadata = AudioModelMetadata__Metadata;
using Tensor = AudioModelMetadata__Tensor;

const AudioModelMetadata__SpectrogramModel* spectrogram_of(const Metadata& metadata) {
  const bool present = metadata.preprocessing_case == AUDIO_MODEL_METADATA__METADATA__PREPROCESSING_SPECTROGRAM_MODEL;
  return present ? metadata.spectrogram_model : nullptr;
}

bool is_complete(const Metadata* metadata) {
  if (!metadata || !metadata->settings || !metadata->classification_model) return false;
  const auto* spectrogram = spectrogram_of(*metadata);
  return metadata->classification_model->input && metadata->classification_model->class_predictions &&
         (!spectrogram || (spectrogram->input && spectrogram->n_outputs > 0));
}

bool has_shape(tivanTensor* tensor, const Tensor& described) {
  ErrorOut error;
  const tivanTensorDims* dims = tivanGetTensorDims(tensor, error);
  if (!dims) return fail("Error getting tivan tensor dims: %s", error.message());
  if (dims->len != described.n_shapes)
    return fail("metadata tensor dims: %zu, not equal to model dims: %zu", described.n_shapes, dims->len);
  for (size_t i = 0; i < dims->len; ++i)
    if (std::cmp_not_equal(dims->dims[i], described.shapes[i]))
      return fail("Tensor shape mismatch, model: %zu but metadata: %d", dims->dims[i], described.shapes[i]);
  return true;
}

bool matches(const Tensors& tensors, const Tensor* described, const char* between) {
  return has_shape(tensors.first(), *described) || fail("Mismatch between %s.", between);
}

// The bytes from one element of the largest dimension to the next.
std::optional<size_t> byte_stride(tivanTensor* tensor) {
  ErrorOut error;
  const tivanTensorPitches* pitches = tivanGetTensorPitches(tensor, error);
  if (!pitches) fail("Error getting output pitches: %s", error.message());
  const tivanTensorDims* dims = pitches ? tivanGetTensorDims(tensor, error) : nullptr;
  if (pitches && !dims) fail("Error getting tensor dimensions: %s", error.message());
  if (!dims || dims->len == 0 || pitches->len < dims->len) return {};
  const size_t* largest = std::max_element(dims->dims, dims->dims + dims->len);
  return *largest ? pitches->pitches[largest - dims->dims] / *largest : 0;
}

base::FileDescriptor built_in_model() {
  base::FileDescriptor file(memfd_create("inf_model_fd", MFD_CLOEXEC));
  const std::string_view bytes(reinterpret_cast<const char*>(inference_model_bin), inference_model_bin_len);
  if (!file)
    fail("Error, unable to create fd for inf model");
  else if (!base::write_all(file.get(), bytes))
    fail("Error, writing to inf model fd failed");
  else if (lseek(file.get(), 0, SEEK_SET) != 0)
    fail("Error seeking in inf model fd");
  else
    return file;
  return {};
}

}  // namespace

struct earnet_detector {
 public:
  explicit earnet_detector(const Metadata& metadata) : metadata_(metadata), model_(*metadata.classification_model) {}

  bool load(const earnet_detector_create_info& info) {
    ErrorOut error;
    if (!tivanConnect(base::out(connection_), error))
      return fail("Error connecting (%d): %s", error.code(), error.message());
    if (spectrogram_of(metadata_) && !load_preprocessing(info.preprocessing_model_path))
      return fail("Failed loading preprocessing model!");
    if (!load_inference(info.chip_name)) return fail("Failed loading inference model!");
    if (!load_postprocessing()) return fail("Failed loading postprocessing");
    if (!shapes_match()) return fail("Metadata / model mismatch error");
    const int outputs = earnet_metadata_get_output_count(&metadata_);
    if (outputs < 1) return fail("Metadata error");
    if (!stays_within_tensors(outputs)) return false;
    raw_.resize(outputs);
    classes_.resize(model_.n_object_classes);
    return true;
  }

  bool run(earnet_samples& samples) {
    if (samples.count != metadata_.settings->number_of_samples) return false;
    if (preprocessing_) normalize_maxnorm(&samples);
    std::memcpy(sample_tensors().memory().data(), samples.samples, samples.count * sizeof(float));
    if (preprocessing_ && !preprocessing_->run(preprocessing_->inputs())) return fail("Preprocessing failed");
    if (!infer()) return fail("Inference stage failed");
    if (!read_scores()) return fail("Postprocessing failed");
    return has_run_ = true;
  }

  earnet_detections* detections() {
    if (!has_run_) {
      syslog(LOG_WARNING, "Run detector before reading detections.");
      return nullptr;
    }
    detections_ = {static_cast<int>(classes_.size()), classes_.data()};
    for (int i = 0; i < detections_.count; ++i) classes_[i] = {i, raw_[model_.object_classes[i]->class_index].score};
    return &detections_;
  }

 private:
  // As bytes: a file may hold any number there.
  bool has_format(AudioModelMetadata__DataFormat format) const {
    return std::memcmp(&model_.class_predictions->format, &format, sizeof format) == 0;
  }
  size_t score_size() const { return has_format(AUDIO_MODEL_METADATA__DATA_FORMAT__FLOAT32) ? sizeof(float) : 1; }
  Tensors& sample_tensors() { return (preprocessing_ ? preprocessing_ : inference_)->inputs(); }

  bool load_preprocessing(const char* path) {
    base::FileDescriptor file(path ? open(path, O_RDONLY | O_CLOEXEC) : -1);
    if (!file) return fail("Error, unable to open model file from path %s", path ? path : "");
    Stage& stage = preprocessing_.emplace("earnet_preproc", connection_.get());
    return stage.load(std::move(file), cpu_device) && stage.allocate_inputs() &&
           (stage.inputs().map() || fail("tensor_io_map_memory_failed")) && stage.allocate_outputs();
  }

  bool load_inference(const char* chip_name) {
    base::FileDescriptor file = built_in_model();
    const Chip* chip = file ? find_chip(chip_name) : nullptr;
    if (!chip) return false;
    flatten_ = chip->wants_flat_input;
    Stage& stage = inference_.emplace("earnet_inference", connection_.get());
    if (!stage.load(std::move(file), best_device(*chip, connection_.get())) || !stage.allocate_outputs()) return false;
    return preprocessing_ || (stage.allocate_inputs() && (stage.inputs().map() || fail("tensor_io_map_memory failed")));
  }

  bool load_postprocessing() {
    if (!inference_->outputs().map()) return fail("tensor_io_map_memory failed");
    const auto bytes = byte_stride(inference_->outputs().first());
    if (!bytes || !std::in_range<int>(*bytes)) return fail("Error calculating output stride");
    stride_ = static_cast<int>(*bytes / score_size());
    return true;
  }

  bool shapes_match() {
    const auto* spectrogram = spectrogram_of(metadata_);
    const bool input_matches =
        !spectrogram
            ? matches(inference_->inputs(), model_.input, "inference input tensors and metadata")
            : matches(preprocessing_->inputs(), spectrogram->input, "preproc input tensors and metadata") &&
                  matches(preprocessing_->outputs(), spectrogram->outputs[0], "preproc output tensors and metadata") &&
                  matches(preprocessing_->outputs(), model_.input,
                          "preproc output tensors and inference input metadata");
    return input_matches && (flatten_ || matches(inference_->outputs(), model_.class_predictions,
                                                 "inference output tensors and metadata"));
  }

  bool stays_within_tensors(int outputs) {
    const int samples = metadata_.settings->number_of_samples;
    if (samples < 1 || samples * sizeof(float) > sample_tensors().memory().size())
      return fail("%d samples do not fit the input tensor", samples);
    const size_t last_score = static_cast<size_t>(outputs - 1) * stride_;
    if ((stride_ == 0 && outputs > 1) || last_score >= inference_->outputs().memory().size() / score_size())
      return fail("%d scores with stride %d do not fit the output tensor", outputs, stride_);
    for (const auto* object_class : std::span(model_.object_classes, model_.n_object_classes))
      if (object_class->class_index < 0 || object_class->class_index >= outputs)
        return fail("class_index %d is outside the %d outputs", object_class->class_index, outputs);
    return true;
  }

  bool infer() {
    if (!preprocessing_) return inference_->run(inference_->inputs());
    std::optional<Flattened> flat;
    if (flatten_) flat.emplace(preprocessing_->outputs().first());
    return inference_->run(preprocessing_->outputs());
  }

  bool read_scores() {
    const void* scores = inference_->outputs().memory().data();
    earnet_detections raw{static_cast<int>(raw_.size()), raw_.data()};
    if (has_format(AUDIO_MODEL_METADATA__DATA_FORMAT__UINT8))
      return read_detections_scale_to_float(scores, &raw, stride_) == 0;
    if (has_format(AUDIO_MODEL_METADATA__DATA_FORMAT__FLOAT32)) return read_detections(scores, &raw, stride_) == 0;
    return fail("Unknown output format from detector, exiting.");
  }

  const Metadata& metadata_;
  const AudioModelMetadata__ClassificationModel& model_;
  Connection connection_;
  std::optional<Stage> inference_, preprocessing_;
  bool flatten_ = false, has_run_ = false;
  int stride_ = 0;                               // in scores
  std::vector<earnet_detection> raw_, classes_;  // per output, per class
  earnet_detections detections_{};
};

earnet_detector* earnet_detector_create(const earnet_detector_create_info* info) try {
  const char* refusal = !info                                    ? "Argument is NULL"
                        : !info->settings                        ? "detector_settings is NULL"
                        : inference_model_bin_len == 0           ? "libearnet was built without a model"
                        : !is_complete(info->settings->metadata) ? "Metadata lacks a needed message"
                                                                 : nullptr;
  if (refusal) {
    fail("%s", refusal);
    return nullptr;
  }
  auto detector = std::make_unique<earnet_detector>(*info->settings->metadata);
  return detector->load(*info) ? detector.release() : nullptr;
} catch (const std::bad_alloc&) {
  fail("Memory error.");
  return nullptr;
}

int earnet_detector_run(earnet_detector* detector, earnet_samples* samples) {
  if (detector && samples && samples->samples ? detector->run(*samples) : fail("NULL arg")) return 0;
  fail("Error running detector");
  return -1;
}

earnet_detections* earnet_detector_get_all_detections(earnet_detector* detector) {
  if (detector) return detector->detections();
  fail("Null arg or uninitialized");
  return nullptr;
}

int earnet_detector_delete(earnet_detector* detector) {
  delete detector;
  return 0;
}
