// The audio routing service: on a leader the site owns it, and the store's players are among its sources.
#pragma once

#include <expected>
#include <string>

#include "glib_support/bus.h"
#include "zoa-edge-replicate/model/error_reason.h"

namespace zoa_edge_replicate::device {

enum class Sources { Register, Unregister };

// Blocks; any thread. Registering takes the ownership first. Ends at the first source that fails.
model::Outcome change_source_registrations(Sources change);

// Who manages the service, empty for nobody; or a text for the client, after a log line. Blocks; any thread.
std::expected<std::string, std::string> mix_desk_owner();
inline constexpr std::string_view site_as_owner = "zuzov-idiz";

// On the main loop; the answer is only logged.
[[nodiscard]] glib_support::PendingCall remove_ownership_async();

}  // namespace zoa_edge_replicate::device
