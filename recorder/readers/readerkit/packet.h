// FFmpeg's packet as an owned handle, for the readers and the recorder.
#pragma once

#include "base/owned.h"

extern "C" {
#include <libavcodec/packet.h>
}

namespace recorder {

inline void free_packet(AVPacket* packet) { av_packet_free(&packet); }
using Packet = base::Owned<AVPacket, free_packet>;

inline bool is_key_frame(const AVPacket& packet) { return packet.flags & AV_PKT_FLAG_KEY; }

}  // namespace recorder
