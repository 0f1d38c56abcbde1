// The player process: one per player, started by the store through its unit.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "audio_common/clock.h"
#include "audio_common/service.h"

namespace trackvault::player {

// Registers the player's source with the audio routing service and plays for the store until SIGTERM. To be
// called by main before any thread exists; the error is a text for standard error.
std::expected<void, std::string> run_player(const std::string& player_id, audio_common::NotifyEnvironment notify);

// "tk-player-" and as much of the id as fits the 15 bytes of a process name, whole characters only.
std::string process_name(std::string_view player_id);

}  // namespace trackvault::player
