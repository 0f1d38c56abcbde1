// A playback device whose writer waits on the loop instead of polling. Loop thread; one task at a time.
#pragma once

#include <boost/asio/posix/stream_descriptor.hpp>

#include "audio_common/clock.h"
#include "audio_common/task.h"
#include "trackvault/player/alsa_direct_syscalls/pcm_stream.h"

namespace trackvault::player::alsa_direct_syscalls {

class AsyncPcm {
 public:
  AsyncPcm(const audio_common::asio::any_io_executor& executor, PcmStream stream)
      : stream_(std::move(stream)), readiness_(executor, stream_.descriptor()) {}
  AsyncPcm(const AsyncPcm&) = delete;
  ~AsyncPcm() { readiness_.release(); }  // the stream closes it

  // All frames, interleaved; the error that the device gave instead.
  audio_common::Task<std::expected<void, std::errc>> write(const std::int16_t* samples, std::size_t frames,
                                                           int channels);
  // Plays out what is queued. Close the device afterwards.
  audio_common::Task<> drain(audio_common::Clock& clock);

 private:
  PcmStream stream_;
  audio_common::asio::posix::stream_descriptor readiness_;
};

// Blocks on the pool while the device is opened.
audio_common::Task<std::expected<std::unique_ptr<AsyncPcm>, OpenError>> open_playback_pcm(PcmConfig config);

}  // namespace trackvault::player::alsa_direct_syscalls
