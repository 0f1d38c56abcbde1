#include "trackvault/player/alsa_direct_syscalls/pcm_stream.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

#include "audio_common/logging.h"
#include "trackvault/player/alsa_direct_syscalls/hw_params.h"

namespace trackvault::player::alsa_direct_syscalls {

namespace {

using base::FileDescriptor;

constexpr const char* log_target = "alsa_direct_syscalls::kernel_api::pcm_stream";
constexpr unsigned access_interleaved = 3;  // SNDRV_PCM_ACCESS_RW_INTERLEAVED
constexpr unsigned format_s16_le = 2;       // SNDRV_PCM_FORMAT_S16_LE
constexpr unsigned wakeup_room = 48;        // frames; one millisecond
constexpr unsigned protocol_version = SNDRV_PROTOCOL_VERSION(2, 0, 15);

static_assert(SNDRV_PCM_IOCTL_STATUS_EXT == 0xc0984124 && SNDRV_PCM_IOCTL_HW_PARAMS == 0xc2604111 &&
              SNDRV_PCM_IOCTL_SW_PARAMS == 0xc0884113);

// What every sound card of the loudspeaker grants; without it there is no player.
void call(int descriptor, unsigned long request, void* argument, const char* name) {
  if (::ioctl(descriptor, request, argument) < 0)
    audio_common::fatal(fmt::format("{}: {}", name, std::strerror(errno)));
}

// The kernel gives the preferred subdevice to the next open only while this descriptor lives.
FileDescriptor prefer_subdevice(std::uint32_t card, std::uint32_t subdevice) {
  const std::string path = fmt::format("/dev/snd/controlC{}", card);
  FileDescriptor control(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!control) audio_common::fatal(fmt::format("could not open {}: {}", path, std::strerror(errno)));
  int preferred = static_cast<int>(subdevice);
  call(control.get(), SNDRV_CTL_IOCTL_PCM_PREFER_SUBDEVICE, &preferred, "SNDRV_CTL_IOCTL_PCM_PREFER_SUBDEVICE");
  return control;
}

}  // namespace

std::expected<PcmStream, OpenError> PcmStream::open(const PcmConfig& config) {
  if (config.card > 99) audio_common::fatal("assertion failed: card <= 99");
  if (config.device > 99) audio_common::fatal("assertion failed: device <= 99");
  FileDescriptor control;
  if (config.subdevice) control = prefer_subdevice(config.card, *config.subdevice);

  const std::string path = fmt::format("/dev/snd/pcmC{}D{}p", config.card, config.device);
  // Without O_NONBLOCK a device in use would hold the thread; the writes don't wait either.
  FileDescriptor descriptor(::open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC));
  if (!descriptor) {
    const std::error_code code(errno, std::system_category());
    audio_common::log::error(log_target, "Unable to open pcm stream file");
    return std::unexpected(OpenError{code, ""});
  }
  if (config.subdevice) {
    snd_pcm_info info{};
    call(descriptor.get(), SNDRV_PCM_IOCTL_INFO, &info, "SNDRV_PCM_IOCTL_INFO");
    if (info.subdevice != *config.subdevice) {
      return std::unexpected(OpenError{std::make_error_code(std::errc::io_error), "refused unexpected alsa subdevice"});
    }
  }

  PcmStream stream(std::move(descriptor), config);
  if (const auto set = stream.set_hw_params(); !set) return std::unexpected(set.error());
  stream.set_sw_params();
  call(stream.descriptor(), SNDRV_PCM_IOCTL_PREPARE, nullptr, "SNDRV_PCM_IOCTL_PREPARE");
  return stream;
}

std::expected<void, OpenError> PcmStream::set_hw_params() {
  HwParams params = HwParams::any(descriptor());
  params.set_mask(SNDRV_PCM_HW_PARAM_ACCESS, access_interleaved);
  params.set_mask(SNDRV_PCM_HW_PARAM_FORMAT, format_s16_le);
  const std::uint32_t channels = config_.channel_layout == ChannelLayout::Mono ? 1 : 2;
  if (!params.check_param_range(SNDRV_PCM_HW_PARAM_CHANNELS, channels)) {
    return std::unexpected(OpenError{std::make_error_code(std::errc::not_supported), "unsupported channel count"});
  }
  const std::pair<int, std::uint32_t> fixed[] = {{SNDRV_PCM_HW_PARAM_RATE, config_.rate},
                                                 {SNDRV_PCM_HW_PARAM_BUFFER_SIZE, config_.buffer_size},
                                                 {SNDRV_PCM_HW_PARAM_PERIOD_SIZE, config_.period_size}};
  for (const auto& [parameter, value] : fixed) {
    if (!params.check_param_range(parameter, value)) audio_common::fatal("unsupported sound card parameter");
  }
  params.install(descriptor());
  return {};
}

// The device starts by itself once its buffer is full and stops when it has run dry.
void PcmStream::set_sw_params() {
  software_.tstamp_mode = SNDRV_PCM_TSTAMP_ENABLE;
  software_.period_step = 1;
  software_.avail_min = wakeup_room;
  software_.xfer_align = 1;
  software_.start_threshold = config_.buffer_size - 1;
  software_.stop_threshold = config_.buffer_size;
  software_.proto = protocol_version;
  software_.tstamp_type = SNDRV_PCM_TSTAMP_TYPE_MONOTONIC;
  snd_pcm_sw_params answered = software_;
  call(descriptor(), SNDRV_PCM_IOCTL_SW_PARAMS, &answered, "SNDRV_PCM_IOCTL_SW_PARAMS");
}

std::expected<std::size_t, std::errc> PcmStream::writei_frames(const void* frames, std::size_t count) {
  snd_xferi transfer{0, const_cast<void*>(frames), count};
  // The call itself returns 0; the count stands in the request.
  if (::ioctl(descriptor(), SNDRV_PCM_IOCTL_WRITEI_FRAMES, &transfer) < 0) {
    return std::unexpected(static_cast<std::errc>(errno));
  }
  return static_cast<std::size_t>(transfer.result);
}

void PcmStream::start() {
  // Silence ahead of the play position instead of old sound, should the close come late.
  software_.silence_threshold = config_.buffer_size - config_.period_size;
  software_.silence_size = config_.period_size;
  snd_pcm_sw_params answered = software_;
  call(descriptor(), SNDRV_PCM_IOCTL_SW_PARAMS, &answered, "SNDRV_PCM_IOCTL_SW_PARAMS");
  ::ioctl(descriptor(), SNDRV_PCM_IOCTL_START);  // fails when it has started by itself
}

std::chrono::milliseconds PcmStream::queued() const {
  snd_pcm_status status{};
  if (::ioctl(descriptor(), SNDRV_PCM_IOCTL_STATUS_EXT, &status) < 0) return {};
  // Rounded up: the last frame is to be heard too.
  return std::chrono::milliseconds((status.delay * 1000 + 47999) / 48000);
}

}  // namespace trackvault::player::alsa_direct_syscalls
