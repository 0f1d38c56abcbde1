// The store as a service: puts its parts together, runs them until the program is told to stop, and takes them apart.
#pragma once

#include <string>

#include "audio_common/service.h"
#include "http/server.h"

namespace trackvault::start_up {

struct StoreOptions {
  std::string internal_storage_dir;
  std::string settings_file;  // of the site
  http::ListenAddress listener;
  audio_common::NotifyEnvironment notify;
};

// Until SIGTERM, or until the site is deleted. To be called by main before any thread exists; its files are in the
// working directory.
void run_store(StoreOptions options);

}  // namespace trackvault::start_up
