// The text about the connected accessory that goes into the device's server report.
#pragma once

#include "dovedez/client/handle.h"

namespace dovedez::report {

std::string report_text(const protocol::DeviceInfo& loader, const protocol::DeviceInfo& app,
                        const client::CommunicationStatistics& statistics);

// Writes it at once, and again every two minutes.
Task<> report_task(Clock& clock, protocol::DeviceInfo loader, protocol::DeviceInfo app, client::ClientHandle client);

}  // namespace dovedez::report
