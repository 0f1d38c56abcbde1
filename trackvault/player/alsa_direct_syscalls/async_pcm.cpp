#include "trackvault/player/alsa_direct_syscalls/async_pcm.h"

namespace trackvault::player::alsa_direct_syscalls {

using audio_common::Task;
namespace asio = audio_common::asio;
using namespace std::chrono_literals;

Task<std::expected<void, std::errc>> AsyncPcm::write(const std::int16_t* samples, std::size_t frames, int channels) {
  for (;;) {
    const auto written = stream_.writei_frames(samples, frames);
    if (written) {
      samples += *written * static_cast<std::size_t>(channels);
      frames -= *written;
      if (frames == 0) break;
    } else if (written.error() != std::errc::resource_unavailable_try_again) {
      co_return std::unexpected(written.error());
    }
    // Also after a part: a full device has room for a frame or two again at once, and for ever.
    co_await readiness_.async_wait(asio::posix::stream_descriptor::wait_write, asio::use_awaitable);
  }
  co_return std::expected<void, std::errc>();
}

Task<> AsyncPcm::drain(audio_common::Clock& clock) {
  stream_.start();
  const auto queued = stream_.queued();
  co_await clock.sleep(queued);
  // A driver may move on by whole periods only. One that has stopped moving is left after a second.
  for (int asked = 0; asked < 100 && stream_.queued() > 0ms; ++asked) co_await clock.sleep(10ms);
}

Task<std::expected<std::unique_ptr<AsyncPcm>, OpenError>> open_playback_pcm(PcmConfig config) {
  const auto executor = co_await asio::this_coro::executor;
  auto stream = co_await audio_common::blocking([config] { return PcmStream::open(config); });
  if (!stream) co_return std::unexpected(stream.error());
  co_return std::make_unique<AsyncPcm>(executor, std::move(*stream));
}

}  // namespace trackvault::player::alsa_direct_syscalls
