// The scheduler as a service: its start, its tasks and its end.
#pragma once

#include <expected>
#include <string>

#include "audio_common/clock.h"
#include "http/server.h"

namespace cuecaster::engine {

struct ServiceSettings {
  http::ListenAddress address;
  std::string configuration_file;
  std::string site_settings_file;
};

// Runs until SIGTERM. Where the device is not the site's leader, or the site is gone, it deletes the configuration file
// and ends the process. The error says why the service could not start. Called by main before any thread exists.
std::expected<void, std::string> run_service(const ServiceSettings& settings);

}  // namespace cuecaster::engine
