#include "platform/sound_card/pcm.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "platform/sound_card/control.h"
#include "platform/sound_card/quiet_thread.h"

namespace platform::sound_card {

namespace {

constexpr std::uint64_t eventfd_full = 0xfffffffffffffffe;

struct IntervalCapability {
  int parameter;
  unsigned min, max;
};
constexpr IntervalCapability interval_capabilities[] = {
    {SNDRV_PCM_HW_PARAM_SAMPLE_BITS, 16, 16},      {SNDRV_PCM_HW_PARAM_FRAME_BITS, 16, 32},
    {SNDRV_PCM_HW_PARAM_CHANNELS, 1, 2},           {SNDRV_PCM_HW_PARAM_RATE, 8000, 192000},
    {SNDRV_PCM_HW_PARAM_PERIOD_SIZE, 64, 262144},  {SNDRV_PCM_HW_PARAM_PERIODS, 1, 1024},
    {SNDRV_PCM_HW_PARAM_BUFFER_SIZE, 128, 524288},
};

struct MaskCapability {
  int parameter;
  std::uint32_t bits;
};
constexpr MaskCapability mask_capabilities[] = {
    {SNDRV_PCM_HW_PARAM_ACCESS, 1u << 3},  // read and write, interleaved
    {SNDRV_PCM_HW_PARAM_FORMAT, 1u << 2},  // 16 bits, little-endian
    {SNDRV_PCM_HW_PARAM_SUBFORMAT, 1u << 0},
};

snd_interval& interval(snd_pcm_hw_params& params, int parameter) {
  return params.intervals[parameter - SNDRV_PCM_HW_PARAM_FIRST_INTERVAL];
}

void fix(snd_pcm_hw_params& params, int parameter, std::uint64_t value) {
  interval(params, parameter) = snd_interval{static_cast<unsigned>(value), static_cast<unsigned>(value), 0, 0, 1, 0};
}

bool narrow(snd_pcm_hw_params& params, int parameter, std::uint64_t min, std::uint64_t max) {
  snd_interval& wanted = interval(params, parameter);
  min = std::max<std::uint64_t>(wanted.min, min);
  max = std::min<std::uint64_t>(wanted.max, max);
  if (min > max) return false;
  if (min != wanted.min || max != wanted.max) params.cmask |= 1u << parameter;
  wanted = {static_cast<unsigned>(min), static_cast<unsigned>(max), 0, 0, 1, 0};
  return true;
}

// A size in frames and its time in microseconds follow each other.
bool tie(snd_pcm_hw_params& params, int size, int time) {
  const snd_interval &rate = interval(params, SNDRV_PCM_HW_PARAM_RATE), &frames = interval(params, size),
                     &us = interval(params, time);
  constexpr std::uint64_t second = 1'000'000;
  return narrow(params, size, std::uint64_t{us.min} * rate.min / second,
                (std::uint64_t{us.max} * rate.max + second - 1) / second) &&
         narrow(params, time, frames.min * second / rate.max, (frames.max * second + rate.min - 1) / rate.min);
}

}  // namespace

Pcm::Pcm(int descriptor, unsigned card, unsigned device, unsigned subdevice, const Switches& switches,
         std::unique_ptr<Capture> capture)
    : descriptor_(descriptor),
      card_(card),
      device_(device),
      subdevice_(subdevice),
      switches_(switches),
      capture_(std::move(capture)) {}

Pcm::~Pcm() {
  {
    std::lock_guard lock(mutex_);
    advance();
    closing_ = true;
  }
  changed_.notify_all();
  if (waker_.joinable()) waker_.join();
}

int Pcm::ioctl(unsigned long request, void* argument) {
  std::unique_lock lock(mutex_);
  advance();
  if (state_ == SNDRV_PCM_STATE_DISCONNECTED) return -ENODEV;
  int result = -ENOTTY;
  switch (request) {
    case SNDRV_PCM_IOCTL_INFO:
      result = info(*static_cast<snd_pcm_info*>(argument));
      break;
    case SNDRV_PCM_IOCTL_HW_REFINE:
      result = hw_refine(*static_cast<snd_pcm_hw_params*>(argument));
      break;
    case SNDRV_PCM_IOCTL_HW_PARAMS:
      result = hw_params(*static_cast<snd_pcm_hw_params*>(argument));
      break;
    case SNDRV_PCM_IOCTL_SW_PARAMS:
      result = sw_params(*static_cast<snd_pcm_sw_params*>(argument));
      break;
    case SNDRV_PCM_IOCTL_PREPARE:
      result = prepare();
      break;
    case SNDRV_PCM_IOCTL_START:
      result = start();
      break;
    case SNDRV_PCM_IOCTL_DROP:
      result = drop();
      break;
    case SNDRV_PCM_IOCTL_STATUS:
    case SNDRV_PCM_IOCTL_STATUS_EXT:
      result = status(*static_cast<snd_pcm_status*>(argument));
      break;
    case SNDRV_PCM_IOCTL_WRITEI_FRAMES:
      result = capture_ ? -EINVAL : write(*static_cast<snd_xferi*>(argument));
      break;
    case SNDRV_PCM_IOCTL_READI_FRAMES:
      result = capture_ ? read(*static_cast<snd_xferi*>(argument), lock) : -EINVAL;
      break;
    case SNDRV_PCM_IOCTL_PVERSION:
      *static_cast<int*>(argument) = SNDRV_PCM_VERSION;
      [[fallthrough]];
    case SNDRV_PCM_IOCTL_USER_PVERSION:
    case SNDRV_PCM_IOCTL_TTSTAMP:
      result = 0;
      break;
    case SNDRV_PCM_IOCTL_SYNC_PTR:
      result = sync_pointers(*static_cast<snd_pcm_sync_ptr*>(argument));
      break;
    case SNDRV_PCM_IOCTL_DELAY:
      *static_cast<snd_pcm_sframes_t*>(argument) = queued();
      result = state_ == SNDRV_PCM_STATE_XRUN ? -EPIPE : 0;
      break;
    case SNDRV_PCM_IOCTL_HW_FREE:
      state_ = SNDRV_PCM_STATE_OPEN;
      result = 0;
      break;
    default:
      break;
  }
  show_readiness();
  return result;
}

int Pcm::info(snd_pcm_info& info) const {
  info = {};
  info.device = device_;
  info.subdevice = subdevice_;
  info.card = static_cast<int>(card_);
  info.stream = capture_ ? SNDRV_PCM_STREAM_CAPTURE : SNDRV_PCM_STREAM_PLAYBACK;
  for (unsigned char* const text : {info.id, info.name})
    std::strcpy(reinterpret_cast<char*>(text), card_ == loopback_card ? "Loopback PCM" : "Microphone");
  info.subdevices_count = subdevices;
  return 0;
}

int Pcm::hw_refine(snd_pcm_hw_params& params) const {
  params.cmask = 0;
  for (const auto& [parameter, bits] : mask_capabilities) {
    if (!(params.rmask & 1u << parameter)) continue;
    snd_mask& mask = params.masks[parameter - SNDRV_PCM_HW_PARAM_FIRST_MASK];
    const snd_mask old = mask;
    mask = {};
    mask.bits[0] = old.bits[0] & bits;
    if (mask.bits[0] == 0) return -EINVAL;
    if (std::memcmp(&mask, &old, sizeof mask) != 0) params.cmask |= 1u << parameter;
  }
  for (const auto& [parameter, min, max] : interval_capabilities) {
    const unsigned most = parameter == SNDRV_PCM_HW_PARAM_CHANNELS ? switches_.most_channels : max;
    if (!narrow(params, parameter, min, most)) return -EINVAL;
  }
  if (capture_ && !(narrow(params, SNDRV_PCM_HW_PARAM_CHANNELS, capture_->channels, capture_->channels) &&
                    narrow(params, SNDRV_PCM_HW_PARAM_RATE, capture_->rate, capture_->rate)))
    return -EINVAL;
  if (!tie(params, SNDRV_PCM_HW_PARAM_PERIOD_SIZE, SNDRV_PCM_HW_PARAM_PERIOD_TIME) ||
      !tie(params, SNDRV_PCM_HW_PARAM_BUFFER_SIZE, SNDRV_PCM_HW_PARAM_BUFFER_TIME))
    return -EINVAL;
  params.info = SNDRV_PCM_INFO_INTERLEAVED | SNDRV_PCM_INFO_BLOCK_TRANSFER;
  params.rmask = 0;
  return 0;
}

int Pcm::hw_params(snd_pcm_hw_params& params) {
  if (state_ != SNDRV_PCM_STATE_OPEN && state_ != SNDRV_PCM_STATE_SETUP && state_ != SNDRV_PCM_STATE_PREPARED) {
    return -EBADFD;
  }
  params.rmask = ~0u;
  if (const int refused = hw_refine(params); refused != 0) return refused;
  channels_ = interval(params, SNDRV_PCM_HW_PARAM_CHANNELS).min;
  rate_ = interval(params, SNDRV_PCM_HW_PARAM_RATE).min;
  period_size_ = interval(params, SNDRV_PCM_HW_PARAM_PERIOD_SIZE).min;
  buffer_size_ = std::max<std::uint64_t>(interval(params, SNDRV_PCM_HW_PARAM_BUFFER_SIZE).max, 2 * period_size_);
  const unsigned frame = 2 * channels_;
  fix(params, SNDRV_PCM_HW_PARAM_CHANNELS, channels_);
  fix(params, SNDRV_PCM_HW_PARAM_FRAME_BITS, 8 * frame);
  fix(params, SNDRV_PCM_HW_PARAM_RATE, rate_);
  fix(params, SNDRV_PCM_HW_PARAM_PERIOD_SIZE, period_size_);
  fix(params, SNDRV_PCM_HW_PARAM_PERIOD_BYTES, period_size_ * frame);
  fix(params, SNDRV_PCM_HW_PARAM_PERIOD_TIME, period_size_ * 1'000'000 / rate_);
  fix(params, SNDRV_PCM_HW_PARAM_PERIODS, buffer_size_ / period_size_);
  fix(params, SNDRV_PCM_HW_PARAM_BUFFER_SIZE, buffer_size_);
  fix(params, SNDRV_PCM_HW_PARAM_BUFFER_BYTES, buffer_size_ * frame);
  fix(params, SNDRV_PCM_HW_PARAM_BUFFER_TIME, buffer_size_ * 1'000'000 / rate_);
  ring_.assign(buffer_size_ * frame, std::byte{});
  software_ = {};
  software_.avail_min = period_size_;
  software_.start_threshold = 1;
  software_.stop_threshold = buffer_size_;
  recording_.start(channels_, rate_);
  state_ = SNDRV_PCM_STATE_SETUP;
  return 0;
}

int Pcm::sw_params(snd_pcm_sw_params& params) {
  if (state_ == SNDRV_PCM_STATE_OPEN) return -EBADFD;
  const bool valid = params.avail_min != 0 && params.silence_size <= params.silence_threshold &&
                     params.silence_threshold <= buffer_size_ && params.tstamp_mode >= 0 &&
                     params.tstamp_mode <= SNDRV_PCM_TSTAMP_LAST;
  if (!valid) return -EINVAL;
  software_ = params;
  params.boundary = buffer_size_ << 32;
  return 0;
}

int Pcm::prepare() {
  if (state_ == SNDRV_PCM_STATE_OPEN) return -EBADFD;
  if (state_ == SNDRV_PCM_STATE_RUNNING) return -EBUSY;
  played_before_ += played_;
  written_ = played_ = 0;
  state_ = SNDRV_PCM_STATE_PREPARED;
  return 0;
}

int Pcm::start() {
  if (state_ != SNDRV_PCM_STATE_PREPARED) return -EBADFD;
  if (!capture_ && queued() == 0) return -EPIPE;
  capture_ ? capture_->start() : recording_.mark_played();
  started_ = Clock::now();
  state_ = SNDRV_PCM_STATE_RUNNING;
  changed_.notify_all();
  return 0;
}

int Pcm::drop() {
  if (state_ == SNDRV_PCM_STATE_OPEN) return -EBADFD;
  state_ = SNDRV_PCM_STATE_SETUP;
  return 0;
}

int Pcm::status(snd_pcm_status& status) {
  status = {};
  status.state = state_;
  status.appl_ptr = capture_ ? played_ : written_;
  status.hw_ptr = capture_ ? written_ : played_;
  if (state_ == SNDRV_PCM_STATE_OPEN) return 0;
  status.avail = capture_ ? queued() : room();
  if (state_ == SNDRV_PCM_STATE_RUNNING) status.delay = static_cast<snd_pcm_sframes_t>(queued());
  return 0;
}

// The program's pointer moves by its reads and writes alone.
int Pcm::sync_pointers(snd_pcm_sync_ptr& pointers) const {
  pointers.s.status.state = state_;
  pointers.s.status.hw_ptr = capture_ ? written_ : played_;
  pointers.c.control.appl_ptr = capture_ ? played_ : written_;
  pointers.c.control.avail_min = software_.avail_min;
  return pointers.flags & SNDRV_PCM_SYNC_PTR_HWSYNC && state_ == SNDRV_PCM_STATE_XRUN ? -EPIPE : 0;
}

int Pcm::read(snd_xferi& transfer, std::unique_lock<std::mutex>& lock) {
  if (state_ == SNDRV_PCM_STATE_PREPARED && transfer.frames >= software_.start_threshold) start();
  const bool blocks = !(::fcntl(descriptor_, F_GETFL) & O_NONBLOCK);
  while (blocks && state_ == SNDRV_PCM_STATE_RUNNING &&
         queued() < std::min<std::uint64_t>(transfer.frames, period_size_)) {
    changed_.wait_until(lock, time_of(written_ + period_size_));
    advance();
  }
  if (state_ != SNDRV_PCM_STATE_RUNNING) return state_ == SNDRV_PCM_STATE_XRUN ? -EPIPE : -EBADFD;
  if (queued() == 0) return -EAGAIN;
  transfer.result = std::min<std::uint64_t>(transfer.frames, queued());
  capture_->read(static_cast<std::byte*>(transfer.buf), transfer.result * 2 * channels_);
  played_ += transfer.result;
  return 0;
}

// The call itself tells success or failure only; the count of frames goes into the request.
int Pcm::write(snd_xferi& transfer) {
  transfer.result = write_frames(static_cast<const std::byte*>(transfer.buf), transfer.frames);
  return transfer.result < 0 ? static_cast<int>(transfer.result) : 0;
}

long Pcm::write_frames(const std::byte* frames, std::uint64_t count) {
  if (state_ == SNDRV_PCM_STATE_XRUN) return -EPIPE;
  if (state_ != SNDRV_PCM_STATE_PREPARED && state_ != SNDRV_PCM_STATE_RUNNING) return -EBADFD;
  if (count == 0) return 0;
  if (room() == 0) return -EAGAIN;
  count = std::min(count, room());
  const std::size_t frame = 2 * channels_;
  for (std::uint64_t done = 0; done < count;) {
    const std::uint64_t place = written_ % buffer_size_;
    const std::uint64_t part = std::min(count - done, buffer_size_ - place);
    std::memcpy(ring_.data() + place * frame, frames + done * frame, part * frame);
    written_ += part;
    done += part;
  }
  if (state_ == SNDRV_PCM_STATE_PREPARED && queued() >= software_.start_threshold) start();
  advance();
  return static_cast<long>(count);
}

void Pcm::advance() {
  if (state_ != SNDRV_PCM_STATE_RUNNING) return;
  if (capture_) {
    const std::chrono::duration<double> elapsed = Clock::now() - started_;
    const auto due = switches_.speed == 0 ? played_ + period_size_
                                          : static_cast<std::uint64_t>(elapsed.count() * rate_ * switches_.speed);
    written_ = due - due % period_size_;
    if (queued() > buffer_size_) state_ = SNDRV_PCM_STATE_XRUN;
  } else if (switches_.speed == 0) {
    play_until(written_);
  } else {
    const std::chrono::duration<double> elapsed = Clock::now() - started_;
    const auto due = static_cast<std::uint64_t>(elapsed.count() * rate_ * switches_.speed);
    play_until(due - due % period_size_);  // as the kernel's loopback driver does
    if (room() >= software_.stop_threshold) state_ = SNDRV_PCM_STATE_XRUN;
  }
  // Once each: the program opens the device again and is to find it well.
  static std::atomic_flag starved, pulled;
  const std::uint64_t total = played_before_ + played_;
  if (switches_.starve_after != 0 && total >= switches_.starve_after && !starved.test_and_set()) {
    state_ = SNDRV_PCM_STATE_XRUN;
  }
  if (switches_.pull_after != 0 && total >= switches_.pull_after && !pulled.test_and_set()) {
    state_ = SNDRV_PCM_STATE_DISCONNECTED;
  }
}

void Pcm::play_until(std::uint64_t frame) {
  const std::size_t bytes_per_frame = 2 * channels_;
  frame = std::min(frame, written_);
  while (played_ < frame) {
    const std::uint64_t place = played_ % buffer_size_;
    const std::uint64_t part = std::min(frame - played_, buffer_size_ - place);
    recording_.append(ring_.data() + place * bytes_per_frame, part * bytes_per_frame);
    played_ += part;
  }
}

Pcm::Clock::time_point Pcm::time_of(std::uint64_t frame) const {
  const std::chrono::duration<double> after(static_cast<double>(frame) / (rate_ * switches_.speed));
  return started_ + std::chrono::duration_cast<Clock::duration>(after);
}

// A device in any state but these two is ready at once, with an error.
void Pcm::show_readiness() {
  const bool works = state_ == SNDRV_PCM_STATE_PREPARED || state_ == SNDRV_PCM_STATE_RUNNING;
  const bool full = capture_ ? !works || queued() >= software_.avail_min : works && room() < software_.avail_min;
  if (full == shown_full_) return;
  shown_full_ = full;
  std::uint64_t value = eventfd_full;
  const ssize_t done = full ? ::write(descriptor_, &value, sizeof value) : ::read(descriptor_, &value, sizeof value);
  static_cast<void>(done);
  if (!waits()) return;
  if (!waker_.joinable()) waker_ = quiet_thread([this] { run(); });
  changed_.notify_all();
}

void Pcm::run() {
  std::unique_lock lock(mutex_);
  while (!closing_) {
    if (!waits() || state_ != SNDRV_PCM_STATE_RUNNING) {
      changed_.wait(lock);
      continue;
    }
    // The card interrupts at the end of every period.
    const std::uint64_t needed =
        capture_ ? written_ + 1 : std::max(written_ + software_.avail_min - buffer_size_, played_ + 1);
    changed_.wait_until(lock, time_of((needed + period_size_ - 1) / period_size_ * period_size_));
    advance();
    show_readiness();
  }
}

}  // namespace platform::sound_card
