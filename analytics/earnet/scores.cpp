// Samples on their way into the models, and scores on their way out.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>

#include "analytics/common/failure.h"
#include "analytics/earnet/earnet.h"

namespace {

template <class Element>
int read_every(const void* source, earnet_detections* detections, int stride, float full_scale) {
  if (!source || !detections || !detections->entries) return analytics::refuse("Null pointers.");
  for (int i = 0; i < detections->count; ++i) {
    Element value;
    std::memcpy(&value, static_cast<const Element*>(source) + std::ptrdiff_t{i} * stride, sizeof value);
    detections->entries[i] = {i, value / full_scale};
  }
  return 0;
}

}  // namespace

int earnet_compare_detections(const earnet_detection* first, const earnet_detection* second) {
  return first->score > second->score ? -1 : 1;
}

void normalize_maxnorm(earnet_samples* samples) {
  const std::span<float> values(samples->samples, std::max(samples->count, 0));
  float largest = 0;
  for (const float value : values) largest = std::max(largest, std::abs(value));
  const float factor = 1 / largest;
  if (std::isinf(factor)) return;  // silence
  for (float& value : values) value *= factor;
}

int read_detections(const void* source, earnet_detections* detections, int stride) {
  return read_every<float>(source, detections, stride, 1);
}

int read_detections_scale_to_float(const void* source, earnet_detections* detections, int stride) {
  return read_every<unsigned char>(source, detections, stride, 255);
}
