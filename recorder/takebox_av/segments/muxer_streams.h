// Tells a muxer of the streams that the readers described. Free of state; failures are logged.
#pragma once

#include "recorder/takebox_av/common/stream_settings.h"

struct AVFormatContext;

namespace recorder {

bool add_video_stream(AVFormatContext& muxer, StreamSettings video);
bool add_audio_stream(AVFormatContext& muxer, StreamSettings audio);

}  // namespace recorder
