#include "trackvault/player/playback_task.h"

#include "audio_common/logging.h"
#include "trackvault/player/http_web_radio_fetch.h"
#include "trackvault/player/icy_metadata_parser.h"
#include "trackvault/player/station_waits.h"

namespace trackvault::player {

using audio_common::Task;
using audio_source_decoder::StereoFrame;
using tk_shared::PlayerErrorClass;
namespace log = audio_common::log;
namespace player_status = tk_shared::player_status;
namespace streaming_status = tk_shared::streaming_status;
using enum audio_source_decoder::DecoderError::Kind;

namespace {

constexpr const char* log_target = "tk_player::pipeline";
constexpr std::chrono::seconds storage_wait{1};
constexpr std::chrono::seconds silent_file_wait{1};

std::vector<std::int16_t> mixed_down(const Block& block) {
  std::vector<std::int16_t> mono;
  mono.reserve(block.size());
  for (const StereoFrame frame : block) mono.push_back(static_cast<std::int16_t>((frame.left + frame.right) / 2));
  return mono;
}

}  // namespace

PlaybackTask::PlaybackTask(Surroundings& surroundings)
    : surroundings_(surroundings),
      feedback_(*surroundings.feedback),
      progress_(surroundings.executor),
      feeder_(surroundings.executor),
      attempt_(surroundings.executor),
      running_(surroundings.executor) {
  running_.spawn(run());
}

bool PlaybackTask::skip() {
  if (ended_) return false;
  skipped_ = true;
  progress_.notify_all();
  return true;
}

Task<> PlaybackTask::stop() {
  co_await running_.stop();
  co_await end_attempt();
  pcm_.reset();
}

Task<> PlaybackTask::run() {
  feedback_.send_status(player_status::Pending{});
  for (;;) {
    const tk_shared::PlayerToManagerRequest question(tk_shared::GetNextParams{});
    const auto reply = co_await surroundings_.link->request<tk_shared::GetNextReply>(question);
    skipped_ = false;  // what the store skipped before it gave this answer was the item before
    if (!reply) co_return co_await end(player_status::Stopped{});
    if (const auto* error = std::get_if<tk_shared::get_next_reply::ReportError>(&*reply)) {
      co_return co_await end(player_status::Error{error->reason});
    }
    if (const auto* file = std::get_if<File>(&*reply)) co_await play_item(*file);
    if (const auto* stream = std::get_if<Stream>(&*reply)) co_await play_item(*stream);
  }
}

Task<> PlaybackTask::end(tk_shared::PlayerStatus status) {
  // First of all: a play request that comes now must start a new playback.
  ended_ = true;
  if (pcm_) co_await pcm_->drain(surroundings_.clock);
  pcm_.reset();
  feedback_.send_status(std::move(status));
}

Task<> PlaybackTask::play_item(File file) {
  auto attempt = play_file(file.path);
  const auto result = co_await unless_skipped(std::move(attempt));
  if (!result || *result) co_return;
  if (result->error().kind == FetchEncodedAudio) {
    // The storage is gone or fails: that says nothing about the track.
    log::warn(log_target, "Could not read {}: {}", file.path, result->error().text);
    co_await surroundings_.clock.sleep(storage_wait);
    co_return;
  }
  log::warn(log_target, "Could not play {}: {}", file.path, debug_text(result->error()));
  feedback_.send(file.track_id);
}

Task<> PlaybackTask::play_item(Stream stream) {
  http::RetryLadder ladder(surroundings_.clock, station_waits::failure, http::RetryLadder::AtTheTop::stay);
  auto item = std::make_shared<StreamItem>(std::move(stream), ladder);
  for (;;) {
    auto attempt = play_stream(item);
    const auto result = co_await unless_skipped(std::move(attempt));
    if (!result || *result) co_return;
    prepare_retry(result->error(), *item);
  }
}

void PlaybackTask::prepare_retry(const DecoderError& error, StreamItem& item) {
  feedback_.send_streaming_status(streaming_status::BadQuality{});
  feedback_.send_streaming_status(streaming_status::Error(debug_text(error)));
  item.was_ever_heard |= item.frames_heard > 0;
  const std::chrono::seconds heard(std::exchange(item.frames_heard, 0) / 48000);
  item.retry = retry_after(error.kind, heard, item.was_ever_heard);
  if (item.retry == Retry::at_once) item.ladder.reset();

  auto reason = PlayerErrorClass::WebRadioStreamConnectivityTemporaryIssue;
  if (item.retry == Retry::in_a_minute) {
    reason = PlayerErrorClass::WebRadioStreamConfigurationFatalError;
    log::error(log_target, "Web radio error: {}. Retrying in 1 minute.", debug_text(error));
  }
  feedback_.send_status(player_status::Error{reason});
}

Task<std::optional<PlaybackTask::Attempt>> PlaybackTask::unless_skipped(Task<Attempt> attempt) {
  result_.reset();
  attempt_.spawn(store_result(std::move(attempt)));
  while (!result_ && !skipped_) co_await progress_.wait();
  co_await end_attempt();
  co_return skipped_ ? std::nullopt : std::exchange(result_, std::nullopt);
}

Task<> PlaybackTask::store_result(Task<Attempt> attempt) {
  result_ = co_await std::move(attempt);
  progress_.notify_all();
}

Task<> PlaybackTask::end_attempt() {
  co_await attempt_.stop();
  if (decoder_) co_await decoder_->stop();
  decoder_.reset();
  co_await feeder_.stop();
}

Task<PlaybackTask::Attempt> PlaybackTask::play_file(std::string path) {
  decoder_ = DecodingThread::for_file(surroundings_.executor, std::move(path), feedback_.metadata_callback());
  co_return co_await play_decoded(nullptr);
}

Task<PlaybackTask::Attempt> PlaybackTask::play_stream(std::shared_ptr<StreamItem> item) {
  if (!item->retry) feedback_.send_status(player_status::Pending{});
  playing_is_known_ = false;  // the store was told that it waits or fails
  if (item->retry == Retry::in_a_minute) co_await surroundings_.clock.sleep(station_waits::unplayable);
  if (item->retry == Retry::on_the_ladder) co_await item->ladder.wait();

  StationConnection station =
      co_await connect_to_station(surroundings_.client, surroundings_.clock, item->stream, feedback_);
  auto input = std::make_shared<LiveInput>(surroundings_.executor);
  feeder_.spawn(feed_live_input(std::move(station.body), input));
  std::unique_ptr<audio_source_decoder::MediaSource> source = std::make_unique<LiveMediaSource>(input);
  if (station.metadata_interval > 0) {
    auto on_title = [feedback = surroundings_.feedback](std::string title) {
      feedback->send_metadata({std::move(title), {}, {}});
    };
    source = std::make_unique<icy_metadata_parser::IcyMetadataReader>(std::move(source), station.metadata_interval,
                                                                      std::move(on_title));
  }
  feedback_.send_streaming_status(streaming_status::Buffering{});
  decoder_ = DecodingThread::for_stream(surroundings_.executor, std::move(input), std::move(source),
                                        item->retry == Retry::after_speed_test, feedback_.metadata_callback());
  co_return co_await play_decoded(item.get());
}

Task<PlaybackTask::Attempt> PlaybackTask::play_decoded(StreamItem* stream) {
  bool begun = false;
  for (;;) {
    const auto block = co_await decoder_->next();
    if (!block) co_return std::unexpected(block.error());
    if (block->empty()) {
      // The store may have nothing but files without a sound, and offer them for ever.
      if (!begun) co_await surroundings_.clock.sleep(silent_file_wait);
      co_return Attempt();
    }
    co_await play_block(*block);
    const bool is_first = !std::exchange(begun, true);
    if (!stream) continue;
    if (is_first) feedback_.send_streaming_status(streaming_status::Playing{});
    stream->frames_heard += block->size();
  }
}

Task<> PlaybackTask::play_block(const Block& block) {
  const bool mono = surroundings_.pcm_config.channel_layout == alsa_direct_syscalls::ChannelLayout::Mono;
  const auto mixed = mono ? mixed_down(block) : std::vector<std::int16_t>();
  const std::int16_t* samples = mono ? mixed.data() : &block.front().left;
  for (;;) {
    if (!pcm_) co_await open_pcm();
    const auto written = co_await pcm_->write(samples, block.size(), mono ? 1 : 2);
    if (written) co_return report_playing();
    log::warn(log_target, "ALSA error {}. Attempting recovery.", std::make_error_code(written.error()).message());
    feedback_.send_status(player_status::Error{PlayerErrorClass::SoundOutputTemporaryIssue});
    pcm_.reset();
  }
}

// When the card is opened, and after a wait or a failure that it stayed open over.
void PlaybackTask::report_playing() {
  if (!std::exchange(playing_is_known_, true)) feedback_.send_status(player_status::Playing{});
}

Task<> PlaybackTask::open_pcm() {
  for (;;) {
    auto opened = co_await alsa_direct_syscalls::open_playback_pcm(surroundings_.pcm_config);
    if (opened) {
      pcm_ = std::move(*opened);
      playing_is_known_ = false;
      report_playing();
      co_return;
    }
    if (opened.error().code != std::errc::device_or_resource_busy) {
      audio_common::fatal(fmt::format("unrecoverable error opening alsa {}", opened.error().message()));
    }
    log::error("tk_player::playback_task_handle", "ALSA is currently in use. Retrying to open in 1 second. {}",
               opened.error().message());
    co_await surroundings_.clock.sleep(std::chrono::seconds(1));
  }
}

}  // namespace trackvault::player
