// Where the sound comes from. Both return when it ends, with the program's exit status.
#pragma once

#include "platform/analytics_host/rack.h"

namespace platform::analytics_host {

// A node of PipeWire, until SIGTERM or SIGINT, or until PipeWire goes away. Meanwhile the *.json files of the folder
// (none if empty) are the parameters, also when they change.
int listen_to_node(Rack& rack, const std::string& node, const std::string& parameter_folder);

// Whatever sox can read. Unless it goes at the sound's own pace, the classification misses windows.
int listen_to_file(Rack& rack, const std::string& path, bool paced);

}  // namespace platform::analytics_host
