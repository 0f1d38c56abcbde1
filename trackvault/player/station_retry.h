// How a station is tried again after its stream has failed.
#pragma once

#include <chrono>
#include <cstdint>

#include "trackvault/player/audio_source_decoder/decoder_error.h"

namespace trackvault::player {

enum class Retry : std::uint8_t { at_once, on_the_ladder, after_speed_test, in_a_minute };

// `heard`: for how long, until it failed; `was_ever_heard`: then, or after an earlier attempt.
Retry retry_after(audio_source_decoder::DecoderError::Kind failure, std::chrono::seconds heard, bool was_ever_heard);

}  // namespace trackvault::player
