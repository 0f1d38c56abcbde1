// The service's life: it serves while this device leads a site, and ends with success when there is none to lead, when
// it is told to, or when the site is destroyed.
#pragma once

#include <expected>
#include <string>

#include "audio_common/service.h"

namespace zoa_edge_api {

// Runs the process's loop. The error is a text for the user.
std::expected<void, std::string> run_service(audio_common::NotifyEnvironment notify);

}  // namespace zoa_edge_api
