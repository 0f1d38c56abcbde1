#include "trackvault/player/station_retry.h"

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
        return {std::chrono::seconds(1), on_the_ladder, on_the_ladder};
      case DecodeUnderrun:
        return {std::chrono::minutes(1), after_speed_test, after_speed_test};
      default:  // it can't be played, or has gone on in another form
        return {std::chrono::seconds(1), on_the_ladder, in_a_minute};
    }
  }();
  if (heard >= row.heard_enough) return at_once;
  return was_ever_heard ? row.was_heard : row.was_never_heard;
}

}  // namespace trackvault::player
