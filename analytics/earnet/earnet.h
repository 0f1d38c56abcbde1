/* libearnet: a sound classifier on the device's inference service. An optional spectrogram model, from a file, feeds
 * the inference model, which is built in; a metadata file describes both (audio_model_metadata.proto).
 *
 * A detector and its settings are used by one thread at a time. Failures give NULL or -1 and a line in the system's
 * log. */
#ifndef EARNET_H
#define EARNET_H

#include <stdbool.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

struct AudioModelMetadata__Metadata;
struct tivanTensor;

extern const unsigned char inference_model_bin[];
extern const int inference_model_bin_len; /* 0 when the library was built without a model */

typedef struct earnet_class_setting {
  int position;
  const char* name;
  float threshold; /* -10 when the metadata has none */
} earnet_class_setting;

typedef struct earnet_detector_settings {
  int64_t input_size; /* samples per run */
  int channels;
  int sample_rate;
  int class_count;
  earnet_class_setting* classes;
  struct AudioModelMetadata__Metadata* metadata;
} earnet_detector_settings;

earnet_detector_settings* earnet_detector_create_settings(const char* metadata_path);
/* After the detectors that were made with them. */
void earnet_detector_delete_settings(earnet_detector_settings* settings);

/* EARNET_OVERRIDE_SAMPLERATE, _INPUT_SIZE, _CHANNELS and _DATAFORMAT replace the file's input settings. */
struct AudioModelMetadata__Metadata* earnet_metadata_read(const char* path);
/* Leaves their field `metadata` empty. */
earnet_detector_settings* earnet_metadata_create_settings(const struct AudioModelMetadata__Metadata* metadata);
int earnet_metadata_get_output_count(const struct AudioModelMetadata__Metadata* metadata);
void earnet_metadata_delete(struct AudioModelMetadata__Metadata* metadata);

typedef struct earnet_detector_create_info {
  const char* preprocessing_model_path;
  const char* inference_model_path; /* not used */
  const char* chip_name;
  const earnet_detector_settings* settings;
} earnet_detector_create_info;

typedef struct earnet_samples {
  int count;
  float* samples;
} earnet_samples;

typedef struct earnet_detection {
  int index;
  float score;
} earnet_detection;

typedef struct earnet_detections {
  int count;
  earnet_detection* entries;
} earnet_detections;

typedef struct earnet_detector earnet_detector;

earnet_detector* earnet_detector_create(const earnet_detector_create_info* info);
/* Takes input_size samples, and may scale them in place. */
int earnet_detector_run(earnet_detector* detector, earnet_samples* samples);
/* One entry per class, from the last complete run; the detector's, until it runs again. */
earnet_detections* earnet_detector_get_all_detections(earnet_detector* detector);
int earnet_detector_delete(earnet_detector* detector);

/* For qsort: the highest score first. */
int earnet_compare_detections(const earnet_detection* first, const earnet_detection* second);
void normalize_maxnorm(earnet_samples* samples);
/* Fill the list from every stride-th float, or from every stride-th byte divided by 255. */
int read_detections(const void* source, earnet_detections* detections, int stride);
int read_detections_scale_to_float(const void* source, earnet_detections* detections, int stride);

typedef struct tensor_map {
  int fd; /* -1 once mapped */
  int size;
  void* address;
} tensor_map;

/* A model's inputs or outputs, and their memory in this process. The tensors are borrowed. */
typedef struct tensor_io {
  int count;
  struct tivanTensor** tensors;
  bool mapped;
  tensor_map* maps;
} tensor_io;

tensor_io* tensor_io_create(struct tivanTensor** tensors, int count);
int tensor_io_map_memory(tensor_io* io);
void tensor_io_delete(tensor_io* io);

#ifdef __cplusplus
}
#endif

#endif
