#include "zoa-edge-api/resource_impls/volume_controller/scale.h"

#include <algorithm>

namespace zoa_edge_api::volume_controller {

namespace {

constexpr float bottom = -60;
constexpr float silence = -96;

}  // namespace

float volume_of_gain(float gain, float maximum) {
  const float top = std::min(maximum, 0.0f);
  if (top <= bottom || gain <= bottom) return 0;
  if (gain >= 0) return full_volume;
  return (gain - bottom) / (top - bottom) * full_volume;
}

float music_volume_of_gain(float gain, float maximum) { return maximum > 0 ? 0 : volume_of_gain(gain, maximum); }

float gain_of_volume(float volume, float maximum) {
  const float top = std::min(maximum, 0.0f);
  if (volume <= 0 || top <= bottom) return silence;
  if (volume >= full_volume) return top;
  return volume / full_volume * (top - bottom) + bottom;
}

}  // namespace zoa_edge_api::volume_controller
