// The routing service's words, in the order of their values.
#pragma once

#include <array>

namespace castwarden::wirenames {

inline constexpr std::array audio_types{"alsa", "pipewire", "fake", "net"};

enum class StreamActiveness { Active, Inactive, OutOfSync, Probation, Unknown, Waiting };
inline constexpr std::array stream_activenesses{"STREAM_ACTIVENESS_ACTIVE",      "STREAM_ACTIVENESS_INACTIVE",
                                                "STREAM_ACTIVENESS_OUT_OF_SYNC", "STREAM_ACTIVENESS_PROBATION",
                                                "STREAM_ACTIVENESS_UNKNOWN",     "STREAM_ACTIVENESS_WAITING"};

enum class StreamState { Init, Idle, CheckActiveness, Playing, Paused, Disabled, Probation, OutOfSync };
inline constexpr std::array stream_states{
    "STREAM_STATE_INIT",   "STREAM_STATE_IDLE",     "STREAM_STATE_CHECK_ACTIVENESS", "STREAM_STATE_PLAYING",
    "STREAM_STATE_PAUSED", "STREAM_STATE_DISABLED", "STREAM_STATE_PROBATION",        "STREAM_STATE_OUT_OF_SYNC"};

constexpr const char* text_of(StreamActiveness activeness) { return stream_activenesses[unsigned(activeness)]; }
constexpr const char* text_of(StreamState state) { return stream_states[unsigned(state)]; }

}  // namespace castwarden::wirenames
