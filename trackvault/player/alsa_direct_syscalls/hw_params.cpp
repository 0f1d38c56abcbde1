#include "trackvault/player/alsa_direct_syscalls/hw_params.h"

#include <cstring>

#include "audio_common/logging.h"

namespace trackvault::player::alsa_direct_syscalls {

namespace {

constexpr std::uint32_t all_parameters = 0xfff07;  // the masks and the intervals that exist
constexpr const char* log_target = "alsa_direct_syscalls::kernel_api::pcm_stream";

void call(int descriptor, unsigned long request, void* argument, const char* name) {
  if (::ioctl(descriptor, request, argument) < 0)
    audio_common::fatal(fmt::format("{}: {}", name, std::strerror(errno)));
}

}  // namespace

HwParams HwParams::any(int descriptor) {
  HwParams all;
  for (snd_mask& mask : all.params_.masks) std::memset(&mask, 0xff, sizeof mask);
  for (snd_interval& interval : all.params_.intervals) interval.max = 0x7fffffff;
  all.params_.rmask = all.params_.cmask = all_parameters;
  call(descriptor, SNDRV_PCM_IOCTL_HW_REFINE, &all.params_, "SNDRV_PCM_IOCTL_HW_REFINE");
  return all;
}

void HwParams::set_mask(int parameter, unsigned value) {
  snd_mask& mask = params_.masks[parameter - SNDRV_PCM_HW_PARAM_FIRST_MASK];
  const std::uint32_t bit = 1u << value;
  if (!(mask.bits[0] & bit)) audio_common::fatal("not supported");
  mask = {};
  mask.bits[0] = bit;
  params_.cmask |= 1u << parameter;
  params_.rmask |= 1u << parameter;
}

bool HwParams::check_param_range(int parameter, std::uint32_t value) {
  snd_interval& interval = params_.intervals[parameter - SNDRV_PCM_HW_PARAM_FIRST_INTERVAL];
  if (value < interval.min) {
    audio_common::log::info(log_target, "ALSA param {} too small, min={}", value, std::uint32_t{interval.min});
    return false;
  }
  if (value > interval.max) {
    audio_common::log::info(log_target, "ALSA param {} too big, max={}", value, std::uint32_t{interval.max});
    return false;
  }
  interval = {};
  interval.min = interval.max = value;
  interval.integer = 1;
  params_.cmask |= 1u << parameter;
  params_.rmask |= 1u << parameter;
  return true;
}

void HwParams::install(int descriptor) {
  call(descriptor, SNDRV_PCM_IOCTL_HW_REFINE, &params_, "SNDRV_PCM_IOCTL_HW_REFINE");
  call(descriptor, SNDRV_PCM_IOCTL_HW_PARAMS, &params_, "SNDRV_PCM_IOCTL_HW_PARAMS");
}

}  // namespace trackvault::player::alsa_direct_syscalls
