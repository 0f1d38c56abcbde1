#include "trackvault/player/station_retry.h"

#include "trackvault/player/station_waits.h"

namespace trackvault::player {

Retry retry_after(audio_source_decoder::DecoderError::Kind failure, std::chrono::seconds heard, bool was_ever_heard) {
  using enum audio_source_decoder::DecoderError::Kind;
  using enum Retry;
  struct Row {
    std::chrono::seconds heard_enough;  // to be tried again at once
    Retry was_heard, was_never_heard;
  };
  const auto row = [&]() -> Row {
    switch (failure) {
      case FetchEncodedAudio:
        return {station_waits::heard_enough, on_the_ladder, on_the_ladder};
      case DecodeUnderrun:
        return {station_waits::heard_enough_before_underrun, after_speed_test, after_speed_test};
      default:  // it can't be played, or has gone on in another form
        return {station_waits::heard_enough, on_the_ladder, in_a_minute};
    }
  }();
  if (heard >= row.heard_enough) return at_once;
  return was_ever_heard ? row.was_heard : row.was_never_heard;
}

}  // namespace trackvault::player
